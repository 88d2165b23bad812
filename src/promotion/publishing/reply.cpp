#include "promotion/publishing/reply.h"

#include <fmt/format.h>

#include "base/redact.h"

namespace publishing {

namespace {

// What the network says went wrong.
std::string_view explanation(const Json& reply) {
    const Json& error = base::member(reply, "error");
    for (const Json* const text : {&base::member(error, "message"), &base::member(reply, "detail"),
                                   &base::member(reply, "message"), &base::member(reply, "title")})
        if (text->is_string()) return text->get_ref<const std::string&>();
    return {};
}

}  // namespace

const char* kind_of(const net::HttpFailure& failure, const char* uncertain) {
    switch (failure.reason) {
        case net::HttpFailure::timed_out:
        case net::HttpFailure::broken:
        case net::HttpFailure::stopped:
        case net::HttpFailure::too_large:
            return uncertain;
        case net::HttpFailure::not_found:
        case net::HttpFailure::unreachable:
        case net::HttpFailure::untrusted:  // by the sign-in page of a hotel, which stands before all others
            return try_later;
        default:
            return "";
    }
}

const char* kind_of(const net::Response& response, const char* uncertain) {
    constexpr int too_many_requests = 429;
    if (response.status == too_many_requests) return try_later;
    return response.status >= 500 ? uncertain : "";
}

net::Request request_to(std::string url, const char* method) {
    return {.url = std::move(url),
            .method = method,
            .headers = {{"User-Agent", "Tavrel"}},
            .time = std::chrono::seconds{300},
            .sending_takes_no_time = true};
}

Json ask(net::Request request, const Step& step) {
    const net::Response response = send(std::move(request), step);
    return read_reply(response, step.label, kind_of(response, step.publishes ? may_be_out : ""));
}

net::Response send(net::Request request, const Step& step) {
    request.once = request.once || step.publishes;
    try {
        return net::send(request);
    } catch (const net::HttpFailure& failure) {
        const char* const kind = kind_of(failure, step.publishes ? may_be_out : "");
        throw Failure{step.unreachable ? step.unreachable : fmt::format("{} is unreachable", step.network),
                      kind};
    }
}

Json read_reply(const net::Response& response, std::string_view label, const char* kind_of_failure) {
    Json reply = base::read_json(response.body).value_or(Json());
    if (response.is_success()) return reply;
    const std::string_view said = explanation(reply);
    const std::string detail = said.empty() ? "" : ": " + base::redacted_summary(said);
    throw Failure{fmt::format("{} failed (HTTP {}){}", label, response.status, detail), kind_of_failure};
}

}  // namespace publishing
