#pragma once

#include "net/http.h"
#include "promotion/connected/accounts.h"

namespace connected {

// A request to a service, signed in: 90 seconds for everything but the sending of its body.
net::Request request_to(std::string url, std::string_view token, const char* method = "GET");
net::Request request_with_json(std::string url, std::string_view token, const Json& body);

// Sends it. Where no answer comes, the person reads `unreachable`. What must not be done twice is sent once,
// and its failure is of that kind when it may have been done all the same: publishing::may_be_out.
net::Response send(net::Request request, const char* unreachable, const char* kind = "");

// The JSON of a successful answer; fails for any other.
Json read_reply(const net::Response& response, const char* kind = "");
Json ask(net::Request request, const char* unreachable, const char* kind = "");

}  // namespace connected
