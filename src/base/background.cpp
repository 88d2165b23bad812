#include "base/background.h"

#include <condition_variable>
#include <cstdlib>
#include <cxxabi.h>
#include <memory>
#include <mutex>
#include <utility>

#include "base/guarded.h"
#include "base/running_task.h"

namespace base {

namespace {

// Returns the demangled name of the lambda, which tells where the work was started, such as
// "app::start_background_work(…)::{lambda(…)#3}".
std::string name_of(const Background::Work& work) {
    int failed = 0;
    const std::unique_ptr<char, void (*)(void*)> name{
        abi::__cxa_demangle(work.target_type().name(), nullptr, nullptr, &failed), std::free};
    return name ? name.get() : "background work";
}

void run_round(const Background::Work& work, const std::stop_token& stop) {
    const RunningTask entry{name_of(work)};
    try {
        work(stop);
    } catch (const std::exception&) {
        // Ends only this round. Work that has to report its failures catches them itself.
    }
}

struct WakeSignal {
    std::mutex mutex;
    std::condition_variable_any wake;
    bool is_set GUARDED_BY(mutex) = true;

    void notify() {
        const std::lock_guard lock{mutex};
        is_set = true;
        wake.notify_one();
    }

    bool wait(const std::stop_token& stop) {
        std::unique_lock lock{mutex};
        return wake.wait(lock, stop, [&]() NEEDS_LOCK(mutex) { return std::exchange(is_set, false); }) &&
               !stop.stop_requested();
    }
};

}  // namespace

Background::~Background() {
    for (std::jthread& thread : threads_)
        thread.request_stop();
}

void Background::once(Work work) {
    threads_.emplace_back([work = std::move(work)](const std::stop_token& stop) { run_round(work, stop); });
}

void Background::every(std::chrono::milliseconds pause, Work work) {
    threads_.emplace_back([pause, work = std::move(work)](const std::stop_token& stop) {
        do {
            run_round(work, stop);
        } while (base::wait(pause, stop));
    });
}

std::function<void()> Background::on_demand(Work work) {
    const auto signal = std::make_shared<WakeSignal>();
    threads_.emplace_back([signal, work = std::move(work)](const std::stop_token& stop) {
        while (signal->wait(stop))
            run_round(work, stop);
    });
    return [signal] { signal->notify(); };
}

bool wait(std::chrono::milliseconds time, const std::stop_token& stop) {
    std::mutex mutex;
    std::unique_lock lock{mutex};
    std::condition_variable_any{}.wait_for(lock, stop, time, [] { return false; });
    return !stop.stop_requested();
}

}  // namespace base
