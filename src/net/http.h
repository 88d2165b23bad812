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

// Returns the first header with this name, in any letter case; empty if there is none.
std::string_view header(const Headers& headers, std::string_view name);

// A part of a large body: text, or a range of an open file that is read while it is sent.
struct Part {
    std::string text;
    int file = -1;
    std::uint64_t offset = 0;
    std::uint64_t length = 0;
};

struct Request {
    std::string url;
    std::string method = "GET";
    Headers headers;
    std::string body;
    std::vector<Part> parts;                    // sent instead of `body`
    std::chrono::milliseconds timeout{30'000};  // for the whole request
    std::chrono::milliseconds connect_timeout{10'000};
    std::chrono::milliseconds idle_timeout{0};  // longest time without any data; 0: no limit
    bool timeout_excludes_sending = false;      // `timeout` is paused while the body is being sent
    std::size_t max_bytes = 1 << 20;            // limit for the body of a successful response, unpacked
    bool truncate_body = false;                 // true: truncate a longer body instead of failing
    // For requests that must not be repeated. Uses a new connection: if a reused one breaks, the request is
    // sent again, even though the server may have received it.
    bool no_retry = false;
    int redirects = 0;  // limit; other hosts get no body and no identifying headers
    // Hosts that may be contacted, checked for every connection. With `public_only`, a redirect to a private
    // or unknown host is not followed but returned as the response.
    enum AllowedHosts { public_only, anywhere } allowed_hosts = anywhere;
    std::stop_token stop;

    // Receives the body of a successful response as it arrives; returning false ends the request. For other
    // responses, the first 64 KiB are always in Response::body, so that the error message can be read.
    std::function<bool(std::string_view piece)> on_data;
};

struct Response {
    int status = 0;
    Headers headers;
    std::string body;
    std::string url;                           // after redirects
    std::chrono::nanoseconds sending_time{0};  // time spent sending the body, without pauses

    std::string_view header(std::string_view name) const { return net::header(headers, name); }
    bool is_success() const { return status >= 200 && status < 300; }
};

class HttpFailure : public Failure {
  public:
    enum Reason {
        invalid_url,
        private_address,  // not a public address
        unknown_host,
        unreachable,
        untrusted,  // invalid certificate
        timed_out,
        too_large,
        stopped,
        no_response,      // no response, though the request may have arrived
        invalid_response  // not HTTP, or incomplete
    };
    explicit HttpFailure(Reason reason, bool response_started = false);  // the message fits every service
    const Reason reason;
    const bool response_started;  // part of the response had arrived
};

// Sends a request and returns the response, whatever its status. Throws HttpFailure if there is none.
// Connections stay open for the next request to the same server.
Response send(const Request& request);

// Returns the proxy for the URL from the environment variables that other programs use, or nullopt.
std::optional<std::string> proxy_for(const Url& url);

}  // namespace net
