#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <deque>
#include <functional>
#include <list>
#include <mutex>
#include <thread>
#include <vector>

#include "base/guarded.h"

namespace app {

// Threads for work that may block. Each task starts at once on a thread of its own, which is then reused.
// With `max_threads` = 1, tasks run in order of arrival.
class ThreadPool {
  public:
    explicit ThreadPool(std::size_t max_threads = static_cast<std::size_t>(-1)) : max_threads_(max_threads) {}
    ~ThreadPool();
    ThreadPool(const ThreadPool&) = delete;

    void run(std::function<void()> work);
    bool wait_until_idle(std::chrono::steady_clock::time_point deadline);  // whether all work is done

  private:
    struct Worker {
        std::condition_variable wake;
        std::function<void()> work;
        std::thread thread;
    };
    void run_worker(Worker& worker);

    const std::size_t max_threads_;
    std::mutex mutex_;
    std::condition_variable finished_;
    std::list<Worker> workers_ GUARDED_BY(mutex_);
    std::vector<Worker*> idle_ GUARDED_BY(mutex_);  // the last one is used first, since its cache is warm
    std::deque<std::function<void()>> queue_ GUARDED_BY(mutex_);  // tasks that wait for a free thread
    bool is_stopping_ GUARDED_BY(mutex_) = false;
};

}  // namespace app
