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

// Threads for work that may block: each piece starts at once on a thread of its own, which then waits for the
// next. With `most` = 1 the pieces run in their order of arrival.
class Workers {
  public:
    explicit Workers(std::size_t most = static_cast<std::size_t>(-1)) : most_(most) {}
    ~Workers();
    Workers(const Workers&) = delete;

    void run(std::function<void()> work);
    bool wait_until(std::chrono::steady_clock::time_point deadline);  // whether nothing is left to do

  private:
    struct Worker {
        std::condition_variable wake;
        std::function<void()> work;
        std::thread thread;
    };
    void serve(Worker& worker);

    const std::size_t most_;
    std::mutex mutex_;
    std::condition_variable finished_;
    std::list<Worker> workers_ GUARDED_BY(mutex_);
    std::vector<Worker*> idle_ GUARDED_BY(mutex_);  // the last one has the warmest cache and goes first
    std::deque<std::function<void()>> waiting_ GUARDED_BY(mutex_);  // while all are busy and no more may be
    bool ending_ GUARDED_BY(mutex_) = false;
};

}  // namespace app
