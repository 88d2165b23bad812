#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

#include "base/guarded.h"

namespace phone {

// A few threads that run work in the order in which it was added. add() blocks while too much is waiting. The
// destructor waits for work that has begun.
class Workers {
  public:
    using Work = std::function<void(const std::stop_token& stop)>;
    explicit Workers(int count);
    ~Workers();
    void add(Work work);

  private:
    void run(const std::stop_token& stop);

    std::mutex mutex_;
    std::condition_variable_any added_;
    std::condition_variable taken_;
    std::deque<Work> waiting_ GUARDED_BY(mutex_);
    std::vector<std::jthread> threads_;
};

}  // namespace phone
