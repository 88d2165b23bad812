#include "app/workers.h"

#include <utility>

namespace app {

Workers::~Workers() {
    {
        const std::lock_guard held{mutex_};
        ending_ = true;
        for (Worker* const worker : idle_)
            worker->wake.notify_one();
    }
    for (Worker& worker : workers_)
        worker.thread.join();
}

void Workers::run(std::function<void()> work) {
    const std::lock_guard held{mutex_};
    if (!idle_.empty()) {
        Worker& worker = *idle_.back();
        idle_.pop_back();
        worker.work = std::move(work);
        worker.wake.notify_one();
    } else if (workers_.size() < most_) {
        Worker& worker = workers_.emplace_back();
        worker.work = std::move(work);
        worker.thread = std::thread{[this, &worker] { serve(worker); }};
    } else {
        waiting_.push_back(std::move(work));
    }
}

bool Workers::wait_until(std::chrono::steady_clock::time_point deadline) {
    std::unique_lock held{mutex_};
    return finished_.wait_until(held, deadline,
                                [&]() NEEDS_LOCK(mutex_) { return idle_.size() == workers_.size(); });
}

void Workers::serve(Worker& worker) {
    std::unique_lock held{mutex_};
    while (true) {
        std::function<void()> work = std::exchange(worker.work, nullptr);
        held.unlock();
        work();
        work = nullptr;  // destroys captured objects while the lock is not held
        held.lock();
        if (!waiting_.empty()) {
            worker.work = std::move(waiting_.front());
            waiting_.pop_front();
            continue;
        }
        idle_.push_back(&worker);
        if (idle_.size() == workers_.size()) finished_.notify_all();
        worker.wake.wait(held, [&]() NEEDS_LOCK(mutex_) { return ending_ || worker.work; });
        if (!worker.work) return;
    }
}

}  // namespace app
