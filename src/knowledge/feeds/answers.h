#pragma once

#include <chrono>
#include <functional>
#include <string>

#include "base/json.h"
#include "net/http.h"

// How the services of the day are asked, and what stands in for one that is silent.
namespace feeds {

// An answer of any status; fails with `silent` when there was none.
net::Response ask_feed(const std::string& address, const char* silent, net::Headers headers = {});
Json read_answer(const net::Response& response);

// What a service said last is taken for its answer while it is that young, and marked as `stale` where the
// service fails later. Never fails: a service that has said nothing yet gives {error}.
Json kept_answer(const std::string& key, std::chrono::seconds young, const std::function<Json()>& fetch);
void forget_answers(std::string_view prefix);

}  // namespace feeds
