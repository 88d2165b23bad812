#pragma once

#include <deque>
#include <functional>
#include <future>
#include <mutex>
#include <string>

#include "base/guarded.h"
#include "base/json.h"

namespace phone {

// What phones have had done lately, by the names of their requests. An answer may be lost on its way; then
// the person asks again, and many browsers do so by themselves.
class Answered {
  public:
    // Does it for the first request of this name. Others get the same answer, also while it is being made. A
    // request without a name is always another one.
    Json once(const std::string& name, const std::function<Json()>& work);

  private:
    struct Known {
        std::string name;
        std::shared_future<Json> answer;
    };

    std::mutex mutex_;
    std::deque<Known> answers_ GUARDED_BY(mutex_);  // the latest requests, the oldest first
};

}  // namespace phone
