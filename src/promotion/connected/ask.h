#pragma once

#include "net/http.h"
#include "promotion/connected/accounts.h"

namespace connected {

// Creates an authorized request to a service. Times out after 90 seconds, excluding the upload of its body.
net::Request request_to(std::string url, std::string_view token, const char* method = "GET");
net::Request request_with_json(std::string url, std::string_view token, const Json& body);

// Sends a request. Fails with the message `unreachable` if there is no response. For requests that must not
// be repeated, `kind` is publishing::may_be_out: they are sent only once, and the failure has this kind if
// they may have been carried out.
net::Response send(net::Request request, const char* unreachable, const char* kind = "");

// Returns the JSON of a successful response, fails for any other.
Json read_reply(const net::Response& response, const char* kind = "");
Json ask(net::Request request, const char* unreachable, const char* kind = "");

}  // namespace connected
