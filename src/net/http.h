#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/failure.h"
#include "net/url.h"

namespace net {

using Headers = std::vector<std::pair<std::string, std::string>>;

// The first of that name in any letter case; empty when there is none.
std::string_view header(const Headers& headers, std::string_view name);

// A part of a long body: a text, or bytes of an open file, which are read as they go out.
struct Part {
    std::string text;
    int file = -1;
    std::uint64_t from = 0;
    std::uint64_t length = 0;
};

struct Request {
    std::string url;
    std::string method = "GET";
    Headers headers;
    std::string body;
    std::vector<Part> parts;                 // instead of the body
    std::chrono::milliseconds time{30'000};  // for the whole exchange
    std::chrono::milliseconds connect_time{10'000};
    std::chrono::milliseconds silence{0};  // most time in which no byte moves; 0: no such limit
    bool sending_takes_no_time = false;    // `time` stands still while the body is moving
    std::size_t most_bytes = 1 << 20;      // of a successful answer's body, unpacked
    bool keep_beginning = false;           // of a longer one, where it would be a failure else
    // For what must not be done twice: a connection that was kept open may break after the server has taken
    // the request, and then it would be sent again.
    bool once = false;
    int redirects = 0;  // followed at most; to another host without our headers and never with a body
    // Checked for every connection that is made. A redirect to where `public_only` does not lead is itself
    // the answer.
    enum Reach { public_only, anywhere } reach = anywhere;
    std::stop_token stop;

    // Takes the body of a successful answer as it comes; false ends the exchange. Of other answers the first
    // 64 KiB are always in Response::body, so that a refusal can be read.
    std::function<bool(std::string_view piece)> on_data;
};

struct Response {
    int status = 0;
    Headers headers;
    std::string body;
    std::string url;                     // after redirects
    std::chrono::nanoseconds moving{0};  // how long the request's body took, without the pauses

    std::string_view header(std::string_view name) const { return net::header(headers, name); }
    bool is_success() const { return status >= 200 && status < 300; }
};

class HttpFailure : public Failure {
  public:
    enum Reason {
        bad_address,
        refused_address,  // not a public one
        not_found,        // no such host
        unreachable,
        untrusted,  // its certificate
        timed_out,
        too_large,
        stopped,
        closed,  // without an answer, though the request may have arrived
        broken   // it said something else than HTTP, or ended before its time
    };
    explicit HttpFailure(Reason reason, bool has_begun = false);  // with a sentence that fits every service
    const Reason reason;
    const bool has_begun;  // the answer, which then broke off
};

// One exchange. Every answer of the server is a Response, whatever its status; HttpFailure when there was
// none. Connections stay open for the next exchange with the same server.
Response send(const Request& request);

// The proxy for such addresses, as the person's other programs find it.
std::optional<std::string> proxy_for(const Url& url);

}  // namespace net
