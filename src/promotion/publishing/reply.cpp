#include "promotion/publishing/reply.h"

#include <algorithm>
#include <fmt/format.h>
#include <span>

#include "base/redact.h"

namespace publishing {

namespace {

// Returns the network's own error message.
std::string_view explanation(const Json& reply) {
    const Json& error = base::member(reply, "error");
    for (const Json* const text : {&base::member(error, "message"), &base::member(reply, "detail"),
                                   &base::member(reply, "message"), &base::member(reply, "title")})
        if (text->is_string()) return text->get_ref<const std::string&>();
    return {};
}

// Error codes for an ended sign-in or a reached limit, in addition to the HTTP statuses 401 and 429.
struct Code {
    const char* place;  // object that contains the code; null: the response itself
    std::int64_t code;
    std::int64_t more = 0;  // Meta's error_subcode; 0: any
};
constexpr Code ended[] = {{"error", 190}, {nullptr, 10015}};  // Meta; Discord, if the webhook was deleted
constexpr Code too_many[] = {
    {"error", 4}, {"error", 17}, {"error", 32}, {"error", 613}, {"error", 9, 2207042}};

bool says(const Json& reply, std::span<const Code> codes) {
    return std::ranges::any_of(codes, [&](const Code& code) {
        const Json& error = code.place ? base::member(reply, code.place) : reply;
        return base::member(error, "code") == code.code &&
               (code.more == 0 || base::member(error, "error_subcode") == code.more);
    });
}

Json body_of(const net::Response& response) {
    return base::read_json(response.body).value_or(Json());
}

bool has_ended_sign_in(const net::Response& refusal) {
    constexpr int unauthorized = 401;
    return refusal.status == unauthorized || says(body_of(refusal), ended);
}

bool wants_a_break(const net::Response& refusal) {
    constexpr int too_many_requests = 429;
    return refusal.status == too_many_requests || says(body_of(refusal), too_many);
}

}  // namespace

const char* kind_of(const net::HttpFailure& failure, const char* uncertain) {
    switch (failure.reason) {
        case net::HttpFailure::timed_out:
        case net::HttpFailure::closed:
        case net::HttpFailure::broken:
        case net::HttpFailure::stopped:
        case net::HttpFailure::too_large:
            return uncertain;
        default:
            return "";
    }
}

const char* kind_of(const net::Response& response, const char* uncertain) {
    if (has_ended_sign_in(response)) return sign_in_ended;
    return response.status >= 500 ? uncertain : "";
}

void throw_refused(const net::Response& refusal, const char* network, const std::string& sentence,
                   const char* uncertain) {
    throw Failure{
        wants_a_break(refusal) ? fmt::format("{} takes no more for now; send it later", network) : sentence,
        kind_of(refusal, uncertain)};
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
    Json reply = body_of(response);
    if (response.is_success()) return reply;
    // If the sign-in has ended, leaves out the network's message: the page explains that at the channel.
    const std::string said = says(reply, ended) ? "" : base::redacted_summary(explanation(reply));
    throw_refused(
        response, step.network,
        fmt::format("{} failed (HTTP {}){}", step.label, response.status, said.empty() ? "" : ": " + said),
        step.publishes ? may_be_out : "");
}

net::Response send(net::Request request, const Step& step) {
    request.once = request.once || step.publishes;
    try {
        return net::send(request);
    } catch (const net::HttpFailure& failure) {
        const char* const kind = kind_of(failure, step.publishes ? may_be_out : "");
        if (*kind) throw Failure{fmt::format("{} didn't answer. The post may be there.", step.network), kind};
        throw Failure{step.unreachable ? step.unreachable : fmt::format("{} is unreachable", step.network),
                      kind};
    }
}

}  // namespace publishing
