#include "promotion/publishing/api_calls.h"

#include <algorithm>
#include <fmt/format.h>
#include <span>

#include "base/redact.h"

namespace publishing {

namespace {

// Returns the network's own error message.
std::string_view find_error_message(const Json& reply) {
    const Json& error = base::member(reply, "error");
    for (const Json* const text : {&base::member(error, "message"), &base::member(reply, "detail"),
                                   &base::member(reply, "message"), &base::member(reply, "title")})
        if (text->is_string()) return text->get_ref<const std::string&>();
    return {};
}

// Error codes for an ended sign-in or a reached limit, in addition to the HTTP statuses 401 and 429.
struct ErrorCode {
    const char* container;  // object that contains the code; null: the response itself
    std::int64_t code;
    std::int64_t subcode = 0;  // Meta's error_subcode; 0: any
};
// Meta; Discord, if the webhook was deleted.
constexpr ErrorCode sign_in_ended_codes[] = {{"error", 190}, {nullptr, 10015}};
constexpr ErrorCode rate_limit_codes[] = {
    {"error", 4}, {"error", 17}, {"error", 32}, {"error", 613}, {"error", 9, 2207042}};

bool has_error_code(const Json& reply, std::span<const ErrorCode> codes) {
    return std::ranges::any_of(codes, [&](const ErrorCode& code) {
        const Json& error = code.container ? base::member(reply, code.container) : reply;
        return base::member(error, "code") == code.code &&
               (code.subcode == 0 || base::member(error, "error_subcode") == code.subcode);
    });
}

Json parse_body(const net::Response& response) {
    return base::parse_json(response.body).value_or(Json());
}

bool has_ended_sign_in(const net::Response& response) {
    constexpr int unauthorized = 401;
    return response.status == unauthorized || has_error_code(parse_body(response), sign_in_ended_codes);
}

bool is_rate_limited(const net::Response& response) {
    constexpr int too_many_requests = 429;
    return response.status == too_many_requests || has_error_code(parse_body(response), rate_limit_codes);
}

}  // namespace

const char* failure_kind(const net::HttpFailure& failure, const char* uncertain_kind) {
    switch (failure.reason) {
        case net::HttpFailure::timed_out:
        case net::HttpFailure::no_response:
        case net::HttpFailure::invalid_response:
        case net::HttpFailure::stopped:
        case net::HttpFailure::too_large:
            return uncertain_kind;
        default:
            return "";
    }
}

const char* failure_kind(const net::Response& response, const char* uncertain_kind) {
    if (has_ended_sign_in(response)) return sign_in_ended;
    return response.status >= 500 ? uncertain_kind : "";
}

void throw_refused(const net::Response& response, const char* network, const std::string& message,
                   const char* uncertain_kind) {
    throw Failure{
        is_rate_limited(response) ? fmt::format("{} takes no more for now; send it later", network) : message,
        failure_kind(response, uncertain_kind)};
}

net::Request create_request(std::string url, const char* method) {
    return {.url = std::move(url),
            .method = method,
            .headers = {{"User-Agent", "Tavrel"}},
            .timeout = std::chrono::seconds{300},
            .timeout_excludes_sending = true};
}

Json call_api(net::Request request, const RequestInfo& info) {
    const net::Response response = send(std::move(request), info);
    Json reply = parse_body(response);
    if (response.is_success()) return reply;
    // If the sign-in has ended, leaves out the network's message: the page explains that at the channel.
    const std::string details =
        has_error_code(reply, sign_in_ended_codes) ? "" : base::redacted_summary(find_error_message(reply));
    throw_refused(response, info.network,
                  fmt::format("{} failed (HTTP {}){}", info.label, response.status,
                              details.empty() ? "" : ": " + details),
                  info.publishes ? may_be_published : "");
}

net::Response send(net::Request request, const RequestInfo& info) {
    request.no_retry = request.no_retry || info.publishes;
    try {
        return net::send(request);
    } catch (const net::HttpFailure& failure) {
        const char* const kind = failure_kind(failure, info.publishes ? may_be_published : "");
        if (*kind) throw Failure{fmt::format("{} didn't answer. The post may be there.", info.network), kind};
        throw Failure{info.unreachable ? info.unreachable : fmt::format("{} is unreachable", info.network),
                      kind};
    }
}

}  // namespace publishing
