#pragma once

#include <string>

#include "base/json.h"
#include "mail/send.h"
#include "net/http.h"

namespace publishing {

// Kind of a failure after which a post may be published anyway: the network received it, but the outcome is
// unknown. The user has to check before it is sent again.
inline constexpr const char* may_be_published = mail::may_have_arrived;

// Kind of a failure that the user resolves by signing in to the channel's account again (sign_in.h).
inline constexpr const char* sign_in_ended = "sign-in-ended";

// Return the kind of failure for a request without a response, or for a refusal. This is `uncertain_kind` if
// the request may have been carried out.
const char* failure_kind(const net::HttpFailure& failure, const char* uncertain_kind);
const char* failure_kind(const net::Response& response, const char* uncertain_kind);

// Fails with `message`, or with a message that the network currently accepts no more requests.
[[noreturn]] void throw_refused(const net::Response& response, const char* network,
                                const std::string& message, const char* uncertain_kind);

// Creates a request to a network. It times out after 300 seconds, not counting the upload of its body.
net::Request create_request(std::string url, const char* method = "GET");

// The purpose of a request, for error messages.
struct RequestInfo {
    const char* network;                // "Facebook"
    const char* label;                  // "Facebook photo"
    bool publishes = false;             // sent only once; a failure tells whether the post may be out
    const char* unreachable = nullptr;  // message if the network can't be reached; null: the usual one
};

// Sends a request and returns the response's JSON, null if invalid. Fails if the network refuses it.
Json call_api(net::Request request, const RequestInfo& info);

// Like call_api(), but returns the response itself, whatever its status.
net::Response send(net::Request request, const RequestInfo& info);

}  // namespace publishing
