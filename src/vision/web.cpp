#include "vision/web.h"

#include "base/failure.h"
#include "base/text.h"
#include "net/url.h"
#include "vision/pictures.h"
#include "vision/rules.h"

namespace vision {

namespace {

const char* reason_of(const net::HttpFailure& failure) {
    using enum net::HttpFailure::Reason;
    if (failure.reason == too_large) return "The file is too large";
    if (failure.has_begun) return "The download broke off";
    switch (failure.reason) {
        case bad_address:
            return "Use a web address starting with https://";
        case refused_address:
            return "Addresses in your own network or on this computer are not read for agents";
        case not_found:
            return "This address cannot be found";
        default:
            return "The page did not answer";
    }
}

}  // namespace

net::Request web_request(std::string address, std::size_t most_bytes) {
    return {.url = std::move(address),
            .headers = {{"User-Agent", "Mozilla/5.0 (compatible; Tavrel link preview)"}},
            .time = std::chrono::seconds{20},
            .most_bytes = most_bytes,
            .redirects = 4,
            .reach = net::Request::public_only};
}

Download fetch_board_download(const std::string& address, std::size_t most_bytes,
                              const std::stop_token& stop) {
    if (const auto url = net::read_url(address); url && url->scheme != "https" && url->scheme != "http")
        throw Failure{"Only web addresses can be read"};
    net::Request request = web_request(address, most_bytes);
    request.stop = stop;
    try {
        net::Response answer = net::send(request);
        if (!answer.is_success()) throw Failure{"The page answered " + std::to_string(answer.status)};
        return {.bytes = std::move(answer.body),
                .content_type = std::string{answer.header("content-type")},
                .address = std::move(answer.url)};
    } catch (const net::HttpFailure& failure) {
        throw Failure{reason_of(failure)};
    }
}

std::string fetch_board_picture(const std::filesystem::path& profile, std::string_view address,
                                const std::stop_token& stop) {
    const Download picture = fetch_board_download(check_board_web_address(address), largest_picture, stop);
    return store_board_picture(profile, picture.bytes);
}

}  // namespace vision
