#pragma once

#include <chrono>
#include <functional>
#include <string>

#include "base/json.h"
#include "net/http.h"

// Requests to the services of the day view, with a cache for when one doesn't answer.
namespace feeds {

// Returns the response, whatever its status. Fails with `error_message` if there is none.
net::Response query_service(const std::string& url, const char* error_message, net::Headers headers = {});
Json parse_response(const net::Response& response);

// Returns the cached answer if it is younger than `max_age`, otherwise asks the service. If that fails,
// returns the last answer with `stale` set, or {error} if there is none. Never throws a Failure.
Json cached_response(const std::string& key, std::chrono::seconds max_age,
                     const std::function<Json()>& fetch);
void clear_cached_responses(std::string_view prefix);

}  // namespace feeds
