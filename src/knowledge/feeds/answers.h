#pragma once

#include <chrono>
#include <functional>
#include <string>

#include "base/json.h"
#include "net/http.h"

// Requests to the services of the day view, with a cache for when one doesn't answer.
namespace feeds {

// Returns the response, whatever its status. Fails with `silent` if there is none.
net::Response ask_feed(const std::string& address, const char* silent, net::Headers headers = {});
Json read_answer(const net::Response& response);

// Returns the cached answer if it is younger than `young`, otherwise asks the service. If that fails, returns
// the last answer with `stale` set, or {error} if there is none. Never throws a Failure.
Json kept_answer(const std::string& key, std::chrono::seconds young, const std::function<Json()>& fetch);
void forget_answers(std::string_view prefix);

}  // namespace feeds
