#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

#include "base/guarded.h"

namespace phone {

// A few threads that run work in the order in which it was added. add() blocks while too much is
// waiting. The destructor waits for work that has begun.
class BoundedThreadPool {
  public:
    using Work = std::function<void(const std::stop_token& stop)>;
    explicit BoundedThreadPool(int count);
    ~BoundedThreadPool();
    void add(Work work);

  private:
    void run(const std::stop_token& stop);

    std::mutex mutex_;
    std::condition_variable_any added_;
    std::condition_variable removed_;
    std::deque<Work> queue_ GUARDED_BY(mutex_);
    std::vector<std::jthread> threads_;
};

}  // namespace phone
