#include "promotion/connected_accounts/api_calls.h"

#include <fmt/format.h>

#include "base/failure.h"
#include "promotion/publishing/api_calls.h"

namespace connected_accounts {

net::Request authorized_request(std::string url, std::string_view token, const char* method) {
    return {
        .url = std::move(url),
        .method = method,
        .headers = {{"User-Agent", "Tavrel/Promotion"}, {"Authorization", fmt::format("Bearer {}", token)}},
        .timeout = std::chrono::seconds{90},
        .timeout_excludes_sending = true,
        .max_bytes = 4 << 20};
}

net::Request authorized_json_request(std::string url, std::string_view token, const Json& body) {
    net::Request request = authorized_request(std::move(url), token, "POST");
    request.headers.emplace_back("Content-Type", "application/json");
    request.body = base::serialize_json(body);
    return request;
}

net::Response send(net::Request request, const char* unreachable, const char* kind) {
    request.no_retry = request.no_retry || *kind;
    try {
        return net::send(request);
    } catch (const net::HttpFailure& failure) {
        kind = publishing::failure_kind(failure, kind);
        if (failure.reason == net::HttpFailure::too_large)
            throw Failure{"Service response exceeded its limit", kind};
        throw Failure{failure.response_started ? "Service response interrupted" : unreachable, kind};
    }
}

Json parse_response(const net::Response& response, const char* kind) {
    if (!response.is_success())
        throw Failure{
            fmt::format("Service request failed (HTTP {}). Reconnect if access was revoked or expired.",
                        response.status),
            publishing::failure_kind(response, kind)};
    auto reply = base::parse_json(response.body);
    if (!reply) throw Failure{"Service response was invalid", kind};
    return std::move(*reply);
}

Json call_api(net::Request request, const char* unreachable, const char* kind) {
    return parse_response(send(std::move(request), unreachable, kind), kind);
}

}  // namespace connected_accounts
