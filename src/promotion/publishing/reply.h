#pragma once

#include <string>

#include "base/json.h"
#include "mail/send.h"
#include "net/http.h"

namespace publishing {

// The kind of a failure after which a post may be out all the same: the network got it, and nobody knows what
// became of it. The person looks before it is sent again.
inline constexpr const char* may_be_out = mail::may_have_arrived;

// The kind of a failure that passes when the person signs in to the channel's account again (sign_in.h).
inline constexpr const char* sign_in_ended = "sign-in-ended";

// What there is to know about a request without an answer, or with a refusal: `uncertain` when it may have
// been carried out.
const char* kind_of(const net::HttpFailure& failure, const char* uncertain);
const char* kind_of(const net::Response& refusal, const char* uncertain);

// Fails with `sentence`, or says that the network only wants fewer requests for a while.
[[noreturn]] void throw_refused(const net::Response& refusal, const char* network,
                                const std::string& sentence, const char* uncertain);

// A request as networks get it: 300 seconds for everything but the sending of its body.
net::Request request_to(std::string url, const char* method = "GET");

// What a network is asked for.
struct Step {
    const char* network;     // "Facebook", which may be unreachable
    const char* label;       // "Facebook photo", which may have failed
    bool publishes = false;  // then it is sent once, and a failure says whether the post may be out
    const char* unreachable = nullptr;  // says so, where that is another sentence
};

// Sends it and gives what the network says; JSON null where it says nothing that can be read.
Json ask(net::Request request, const Step& step);

// The same for an answer whose status says all.
net::Response send(net::Request request, const Step& step);

}  // namespace publishing
