#pragma once

#include <deque>
#include <functional>
#include <future>
#include <mutex>
#include <string>

#include "base/guarded.h"
#include "base/json.h"

namespace phone {

// Responses to the latest requests of phones, by the name (id) of the request. If a response is lost, the
// user or the browser repeats the request, which must not be carried out twice.
class ResponseCache {
  public:
    // Runs `work` for the first request with this name. Repetitions get the same result, and wait for it if
    // necessary. Requests with an empty name always run.
    Json run_once(const std::string& request_id, const std::function<Json()>& work);

  private:
    struct CachedResponse {
        std::string request_id;
        std::shared_future<Json> response;
    };

    std::mutex mutex_;
    std::deque<CachedResponse> responses_ GUARDED_BY(mutex_);  // latest requests, oldest first
};

}  // namespace phone
