#include "app/thread_pool.h"

#include <utility>

namespace app {

ThreadPool::~ThreadPool() {
    {
        const std::lock_guard lock{mutex_};
        is_stopping_ = true;
        for (Worker* const worker : idle_)
            worker->wake.notify_one();
    }
    for (Worker& worker : workers_)
        worker.thread.join();
}

void ThreadPool::run(std::function<void()> work) {
    const std::lock_guard lock{mutex_};
    if (!idle_.empty()) {
        Worker& worker = *idle_.back();
        idle_.pop_back();
        worker.work = std::move(work);
        worker.wake.notify_one();
    } else if (workers_.size() < max_threads_) {
        Worker& worker = workers_.emplace_back();
        worker.work = std::move(work);
        worker.thread = std::thread{[this, &worker] { run_worker(worker); }};
    } else {
        queue_.push_back(std::move(work));
    }
}

bool ThreadPool::wait_until_idle(std::chrono::steady_clock::time_point deadline) {
    std::unique_lock lock{mutex_};
    return finished_.wait_until(lock, deadline,
                                [&]() NEEDS_LOCK(mutex_) { return idle_.size() == workers_.size(); });
}

void ThreadPool::run_worker(Worker& worker) {
    std::unique_lock lock{mutex_};
    while (true) {
        std::function<void()> work = std::exchange(worker.work, nullptr);
        lock.unlock();
        work();
        work = nullptr;  // destroys captured objects while the lock is not held
        lock.lock();
        if (!queue_.empty()) {
            worker.work = std::move(queue_.front());
            queue_.pop_front();
            continue;
        }
        idle_.push_back(&worker);
        if (idle_.size() == workers_.size()) finished_.notify_all();
        worker.wake.wait(lock, [&]() NEEDS_LOCK(mutex_) { return is_stopping_ || worker.work; });
        if (!worker.work) return;
    }
}

}  // namespace app
