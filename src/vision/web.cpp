#include "vision/web.h"

#include "base/failure.h"
#include "base/text.h"
#include "net/url.h"
#include "vision/pictures.h"
#include "vision/rules.h"

namespace vision {

namespace {

const char* error_message(const net::HttpFailure& failure) {
    using enum net::HttpFailure::Reason;
    if (failure.reason == too_large) return "The file is too large";
    if (failure.response_started) return "The download broke off";
    switch (failure.reason) {
        case invalid_url:
            return "Use a web address starting with https://";
        case private_address:
            return "Addresses in your own network or on this computer are not read for agents";
        case unknown_host:
            return "This address cannot be found";
        default:
            return "The page did not answer";
    }
}

}  // namespace

net::Request web_request(std::string address, std::size_t max_bytes) {
    return {.url = std::move(address),
            .headers = {{"User-Agent", "Mozilla/5.0 (compatible; Tavrel link preview)"}},
            .timeout = std::chrono::seconds{20},
            .max_bytes = max_bytes,
            .redirects = 4,
            .allowed_hosts = net::Request::public_only};
}

Download fetch_board_download(const std::string& address, std::size_t max_bytes,
                              const std::stop_token& stop) {
    if (const auto url = net::parse_url(address); url && url->scheme != "https" && url->scheme != "http")
        throw Failure{"Only web addresses can be read"};
    net::Request request = web_request(address, max_bytes);
    request.stop = stop;
    try {
        net::Response answer = net::send(request);
        if (!answer.is_success()) throw Failure{"The page answered " + std::to_string(answer.status)};
        return {.bytes = std::move(answer.body),
                .content_type = std::string{answer.header("content-type")},
                .url = std::move(answer.url)};
    } catch (const net::HttpFailure& failure) {
        throw Failure{error_message(failure)};
    }
}

std::string fetch_board_picture(const std::filesystem::path& profile, std::string_view address,
                                const std::stop_token& stop) {
    const Download picture = fetch_board_download(check_board_web_address(address), max_picture_bytes, stop);
    return store_board_picture(profile, picture.bytes);
}

}  // namespace vision
