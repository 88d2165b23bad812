#pragma once

#include <chrono>
#include <functional>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/failure.h"

namespace net {

using Headers = std::vector<std::pair<std::string, std::string>>;

struct Request {
    std::string url;
    std::string method = "GET";
    Headers headers;
    std::string body;
    std::chrono::milliseconds time{30'000};  // for the whole exchange
    std::chrono::milliseconds connect_time{10'000};
    std::chrono::milliseconds silence{0};  // most time without a byte; 0: no such limit
    std::size_t most_bytes = 1 << 20;      // of the answer's body
    int redirects = 0;                     // followed at most, never to another host with our headers
    enum Reach { public_only, anywhere } reach = anywhere;  // checked for every connection that is made
    std::stop_token stop;
    std::function<bool(std::string_view piece)>
        on_data;  // takes the body as it comes; false ends the exchange
};

struct Response {
    int status = 0;
    Headers headers;
    std::string body;
    std::string url;  // after redirects

    std::string_view header(std::string_view name) const;  // the first of that name in any letter case
};

class HttpFailure : public Failure {
  public:
    enum Reason { bad_address, refused_address, unreachable, timed_out, too_large, stopped, broken };
    HttpFailure(Reason reason, const std::string& sentence) : Failure(sentence), reason(reason) {}
    const Reason reason;
};

// One exchange. Every answer of the server is a Response, whatever its status; HttpFailure when there was
// none.
Response send(const Request& request);

}  // namespace net
