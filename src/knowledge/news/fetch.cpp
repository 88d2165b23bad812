#include "knowledge/news/fetch.h"

#include "base/text.h"
#include "net/charsets.h"
#include "net/http.h"
#include "net/url.h"

namespace news {

namespace {

using namespace std::chrono_literals;

struct RequestResult {
    net::Response response;
    FetchResult failure;
};

std::string describe_failure(const net::HttpFailure& failure, const char* interrupted_message) {
    using enum net::HttpFailure::Reason;
    if (failure.response_started) return interrupted_message;
    switch (failure.reason) {
        case invalid_url:
            return "not a web address";
        case private_address:
            return "Addresses in your own network or on this computer are not read for agents";
        case unknown_host:
            return "This address cannot be found";
        case timed_out:
            return "no answer within 20 s";
        default:
            return "cannot connect";
    }
}

RequestResult send_request(const std::string& address, std::size_t max_bytes, const char* interrupted_message,
                           const std::stop_token& stop) {
    const auto url = net::parse_url(address);
    if (!url) return {.failure = {.problem = "not a web address"}};
    if (!url->scheme.starts_with("http")) return {.failure = {.problem = "Only web addresses can be read"}};
    try {
        net::Response response = net::send({.url = address,
                                            .headers = {{"User-Agent", "Mozilla/5.0 (Tavrel website watch)"}},
                                            .timeout = 20s,
                                            .max_bytes = max_bytes,
                                            .truncate_body = true,
                                            .redirects = 4,
                                            .allowed_hosts = net::Request::public_only,
                                            .stop = stop});
        if (response.is_success()) return {.response = std::move(response)};
        return {.failure = {.problem = "the server answered " + std::to_string(response.status)}};
    } catch (const net::HttpFailure& failure) {
        if (failure.reason == net::HttpFailure::stopped) throw;
        const bool may_be_offline = failure.reason == net::HttpFailure::unknown_host ||
                                    failure.reason == net::HttpFailure::unreachable;
        return {.failure = {.problem = describe_failure(failure, interrupted_message),
                            .may_be_offline = may_be_offline}};
    }
}

}  // namespace

FetchResult fetch_page(const std::string& address, const std::stop_token& stop) {
    RequestResult answer = send_request(address, 2 << 20, "the page stopped loading", stop);
    if (!answer.failure.problem.empty()) return answer.failure;
    return {.text = net::decode_page(answer.response.body, answer.response.header("content-type"))};
}

FetchResult fetch_feed(const std::string& address, const std::stop_token& stop) {
    RequestResult answer = send_request(address, 3 << 20, "the feed stopped loading", stop);
    if (!answer.failure.problem.empty()) return answer.failure;
    return {.text = net::decode_feed(answer.response.body, answer.response.header("content-type"))};
}

}  // namespace news
