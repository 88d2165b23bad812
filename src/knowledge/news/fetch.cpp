#include "knowledge/news/fetch.h"

#include "base/text.h"
#include "net/charsets.h"
#include "net/http.h"
#include "net/url.h"

namespace news {

namespace {

using namespace std::chrono_literals;

struct Answer {
    net::Response response;
    Fetched failure;
};

std::string problem_of(const net::HttpFailure& failure, const char* broke_off) {
    using enum net::HttpFailure::Reason;
    if (failure.has_begun) return broke_off;
    switch (failure.reason) {
        case bad_address:
            return "not a web address";
        case refused_address:
            return "Addresses in your own network or on this computer are not read for agents";
        case not_found:
            return "This address cannot be found";
        case timed_out:
            return "no answer within 20 s";
        default:
            return "cannot connect";
    }
}

Answer ask(const std::string& address, std::size_t most_bytes, const char* broke_off,
           const std::stop_token& stop) {
    const auto url = net::read_url(address);
    if (!url) return {.failure = {.problem = "not a web address"}};
    if (!url->scheme.starts_with("http")) return {.failure = {.problem = "Only web addresses can be read"}};
    try {
        net::Response response = net::send({.url = address,
                                            .headers = {{"User-Agent", "Mozilla/5.0 (Tavrel website watch)"}},
                                            .time = 20s,
                                            .most_bytes = most_bytes,
                                            .keep_beginning = true,
                                            .redirects = 4,
                                            .reach = net::Request::public_only,
                                            .stop = stop});
        if (response.is_success()) return {.response = std::move(response)};
        return {.failure = {.problem = "the server answered " + std::to_string(response.status)}};
    } catch (const net::HttpFailure& failure) {
        if (failure.reason == net::HttpFailure::stopped) throw;
        const bool may_be_offline =
            failure.reason == net::HttpFailure::not_found || failure.reason == net::HttpFailure::unreachable;
        return {.failure = {.problem = problem_of(failure, broke_off), .may_be_offline = may_be_offline}};
    }
}

}  // namespace

Fetched fetch_page(const std::string& address, const std::stop_token& stop) {
    Answer answer = ask(address, 2 << 20, "the page stopped loading", stop);
    if (!answer.failure.problem.empty()) return answer.failure;
    return {.text = net::decode_page(answer.response.body, answer.response.header("content-type"))};
}

Fetched fetch_feed(const std::string& address, const std::stop_token& stop) {
    Answer answer = ask(address, 3 << 20, "the feed stopped loading", stop);
    if (!answer.failure.problem.empty()) return answer.failure;
    return {.text = net::decode_feed(answer.response.body, answer.response.header("content-type"))};
}

}  // namespace news
