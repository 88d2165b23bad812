#include "promotion/connected/ask.h"

#include <fmt/format.h>

#include "base/failure.h"
#include "promotion/publishing/reply.h"

namespace connected {

net::Request request_to(std::string url, std::string_view token, const char* method) {
    return {
        .url = std::move(url),
        .method = method,
        .headers = {{"User-Agent", "Tavrel/Promotion"}, {"Authorization", fmt::format("Bearer {}", token)}},
        .time = std::chrono::seconds{90},
        .sending_takes_no_time = true,
        .most_bytes = 4 << 20};
}

net::Request request_with_json(std::string url, std::string_view token, const Json& body) {
    net::Request request = request_to(std::move(url), token, "POST");
    request.headers.emplace_back("Content-Type", "application/json");
    request.body = base::write_json(body);
    return request;
}

net::Response send(net::Request request, const char* unreachable, const char* kind) {
    request.once = request.once || *kind;
    try {
        return net::send(request);
    } catch (const net::HttpFailure& failure) {
        kind = publishing::kind_of(failure, kind);
        if (failure.reason == net::HttpFailure::too_large)
            throw Failure{"Service response exceeded its limit", kind};
        throw Failure{failure.has_begun ? "Service response interrupted" : unreachable, kind};
    }
}

Json read_reply(const net::Response& response, const char* kind) {
    if (!response.is_success())
        throw Failure{
            fmt::format("Service request failed (HTTP {}). Reconnect if access was revoked or expired.",
                        response.status),
            publishing::kind_of(response, kind)};
    auto reply = base::read_json(response.body);
    if (!reply) throw Failure{"Service response was invalid", kind};
    return std::move(*reply);
}

Json ask(net::Request request, const char* unreachable, const char* kind) {
    return read_reply(send(std::move(request), unreachable, kind), kind);
}

}  // namespace connected
