#include "browser/urls.h"

#include "base/failure.h"
#include "base/text.h"
#include "net/hosts.h"
#include "net/url.h"

namespace browser {

namespace {

constexpr const char* search_engine = "search";

std::string search_url(std::string_view words) {
    return net::service_origin(search_engine) +
           ("/?q=" + base::replace_all(net::percent_encode(words), "%20", "+"));
}

}  // namespace

std::string start_page() {
    return net::service_origin(search_engine) + std::string{"/"};
}

std::string check_web_address(std::string_view text) {
    const std::size_t colon = text.find(':');
    const std::string scheme = base::ascii_lower(base::trim(text.substr(0, colon)));
    const bool is_web = scheme == "http" || scheme == "https";
    if (colon != std::string_view::npos && !is_web) throw Failure{"Only http(s) web addresses can be opened"};
    const auto parsed = is_web ? net::parse_url(text) : std::nullopt;
    if (!parsed) throw Failure{"Enter a web address like https://example.com"};
    return parsed->text() + (parsed->fragment.empty() ? "" : "#" + parsed->fragment);
}

std::string url_from_input(std::string_view typed) {
    const std::string_view text = base::trim(typed);
    if (text.find("://") != std::string_view::npos) return std::string{text};
    if (text.find('.') == std::string_view::npos || text.find(' ') != std::string_view::npos)
        return search_url(text);
    return "https://" + std::string{text};
}

std::string site_of(std::string_view url) {
    const auto parsed = net::parse_url(url);
    if (!parsed) return std::string{url};
    std::string_view host = parsed->host;
    while (host.starts_with("www."))
        host.remove_prefix(4);
    return std::string{host};
}

}  // namespace browser
