#include "knowledge/news/schedule_urls.h"

#include <algorithm>

#include "base/failure.h"
#include "base/text.h"
#include "net/url.h"

namespace news {

namespace {

constexpr std::size_t max_pages = 10;
constexpr std::size_t max_feeds = 20;
constexpr std::size_t max_url_length = 500;
constexpr std::int64_t max_hours = 72;
constexpr std::int64_t default_hours = 12;

std::vector<std::string> read_urls(const Json& schedule, std::string_view member) {
    std::vector<std::string> found;
    for (const std::string& text : base::texts(schedule, member)) {
        if (const std::string_view address = base::trim(text); !address.empty()) found.emplace_back(address);
    }
    return found;
}

// Whether the address begins like one with a scheme: "mailto:ann@example.org", "printer:8080".
bool has_scheme(std::string_view address) {
    const std::size_t colon = address.find(':');
    return colon != std::string_view::npos && colon > 0 &&
           std::ranges::all_of(address.substr(0, colon), [](char c) {
               return base::is_alphanumeric(static_cast<unsigned char>(c)) || c == '+' || c == '-' ||
                      c == '.';
           });
}

bool is_web(std::string_view scheme) {
    return scheme == "http" || scheme == "https";
}

net::Url check_web_address(const std::string& address) {
    const auto url = net::parse_url(address);
    const std::string scheme = base::ascii_lower(address.substr(0, address.find(':')));
    if (!url && (!has_scheme(address) || is_web(scheme))) throw Failure{"Not a web address: " + address};
    if (!url || !is_web(url->scheme) || address.size() > max_url_length)
        throw Failure{"Use a web address starting with https:// (" + address + ")"};
    return *url;
}

}  // namespace

std::vector<std::string> watched_pages(const Json& schedule) {
    return read_urls(schedule, "watchUrls");
}

std::vector<std::string> feeds(const Json& schedule) {
    return read_urls(schedule, "newsFeeds");
}

std::int64_t news_hours(const Json& schedule) {
    const Json& hours = base::member(schedule, "newsHours");
    const bool is_valid = hours.is_number_integer() && hours >= 1 && hours <= max_hours;
    return is_valid ? hours.get<std::int64_t>() : default_hours;
}

void complete_urls(Json& schedule) {
    for (const char* const list : {"watchUrls", "newsFeeds"}) {
        if (!base::member(schedule, list).is_array()) continue;
        for (Json& entry : schedule[list]) {
            if (!entry.is_string()) continue;
            std::string address{base::trim(entry.get_ref<const std::string&>())};
            const bool has_colon = address.find(':') != std::string::npos;
            const bool is_complete = address.empty() || address.find("://") != std::string::npos ||
                                     (has_colon && address.find('.') == std::string::npos);
            entry = is_complete ? address : "https://" + address;
        }
    }
}

void check_watched_pages(const Json& schedule) {
    const Json& list = base::member(schedule, "watchUrls");
    if (list.is_null()) return;
    if (!list.is_array()) throw Failure{"List the pages to watch, one address per line"};
    const std::vector<std::string> pages = watched_pages(schedule);
    if (pages.size() > max_pages) throw Failure{"Watch at most 10 pages in one schedule"};
    for (const std::string& page : pages) {
        if (net::is_private_host(check_web_address(page).host))
            throw Failure{"Addresses in your own network or on this computer are not read for agents"};
    }
}

void check_feeds(const Json& schedule) {
    if (!base::flag(schedule, "news")) return;
    const std::vector<std::string> list = feeds(schedule);
    if (list.empty() || list.size() > max_feeds) throw Failure{"Choose 1 to 20 news sources (RSS addresses)"};
    std::ranges::for_each(list, check_web_address);
    const Json& hours = base::member(schedule, "newsHours");
    if (hours.is_number_integer() && hours >= 0 && (hours < 1 || hours > max_hours))
        throw Failure{"Take news from the last 1 to 72 hours"};
}

}  // namespace news
