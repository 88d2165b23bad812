#pragma once

#include "net/http.h"
#include "promotion/connected_accounts/accounts.h"

namespace connected_accounts {

// Creates an authorized request to a service. Times out after 90 seconds, excluding the upload of its body.
net::Request authorized_request(std::string url, std::string_view token, const char* method = "GET");
net::Request authorized_json_request(std::string url, std::string_view token, const Json& body);

// Sends a request. Fails with the message `unreachable` if there is no response. For requests that must not
// be repeated, `kind` is publishing::may_be_published: they are sent only once, and the failure has this kind
// if they may have been carried out.
net::Response send(net::Request request, const char* unreachable, const char* kind = "");

// Returns the JSON of a successful response, fails for any other.
Json parse_response(const net::Response& response, const char* kind = "");
Json call_api(net::Request request, const char* unreachable, const char* kind = "");

}  // namespace connected_accounts
