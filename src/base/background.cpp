#include "base/background.h"

#include <condition_variable>
#include <cstdlib>
#include <cxxabi.h>
#include <memory>
#include <mutex>
#include <utility>

#include "base/at_work.h"
#include "base/guarded.h"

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

void do_round(const Background::Work& work, const std::stop_token& stop) {
    const AtWork entry{name_of(work)};
    try {
        work(stop);
    } catch (const std::exception&) {
        // Ends only this round. Work that has to report its failures catches them itself.
    }
}

struct Bell {
    std::mutex mutex;
    std::condition_variable_any wake;
    bool is_rung GUARDED_BY(mutex) = true;

    void ring() {
        const std::lock_guard held{mutex};
        is_rung = true;
        wake.notify_one();
    }

    bool wait(const std::stop_token& stop) {
        std::unique_lock held{mutex};
        return wake.wait(held, stop, [&]() NEEDS_LOCK(mutex) { return std::exchange(is_rung, false); }) &&
               !stop.stop_requested();
    }
};

}  // namespace

Background::~Background() {
    for (std::jthread& thread : threads_)
        thread.request_stop();
}

void Background::once(Work work) {
    threads_.emplace_back([work = std::move(work)](const std::stop_token& stop) { do_round(work, stop); });
}

void Background::every(std::chrono::milliseconds pause, Work work) {
    threads_.emplace_back([pause, work = std::move(work)](const std::stop_token& stop) {
        do {
            do_round(work, stop);
        } while (base::wait(pause, stop));
    });
}

std::function<void()> Background::when_asked(Work work) {
    const auto bell = std::make_shared<Bell>();
    threads_.emplace_back([bell, work = std::move(work)](const std::stop_token& stop) {
        while (bell->wait(stop))
            do_round(work, stop);
    });
    return [bell] { bell->ring(); };
}

bool wait(std::chrono::milliseconds time, const std::stop_token& stop) {
    std::mutex mutex;
    std::unique_lock held{mutex};
    std::condition_variable_any{}.wait_for(held, stop, time, [] { return false; });
    return !stop.stop_requested();
}

}  // namespace base
