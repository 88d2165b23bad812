#include "browser/addresses.h"

#include "base/failure.h"
#include "base/text.h"
#include "net/hosts.h"
#include "net/url.h"

namespace browser {

namespace {

constexpr const char* search_engine = "search";

std::string search_for(std::string_view words) {
    return net::outside(search_engine) + ("/?q=" + base::replace_all(net::percent_encode(words), "%20", "+"));
}

}  // namespace

std::string start_page() {
    return net::outside(search_engine) + std::string{"/"};
}

std::string check_web_address(std::string_view text) {
    const std::size_t colon = text.find(':');
    const std::string scheme = base::ascii_lower(base::trim(text.substr(0, colon)));
    const bool is_of_web = scheme == "http" || scheme == "https";
    if (colon != std::string_view::npos && !is_of_web)
        throw Failure{"Only http(s) web addresses can be opened"};
    const auto url = is_of_web ? net::read_url(text) : std::nullopt;
    if (!url) throw Failure{"Enter a web address like https://example.com"};
    return url->text() + (url->fragment.empty() ? "" : "#" + url->fragment);
}

std::string address_of(std::string_view typed) {
    const std::string_view text = base::trim(typed);
    if (text.find("://") != std::string_view::npos) return std::string{text};
    if (text.find('.') == std::string_view::npos || text.find(' ') != std::string_view::npos)
        return search_for(text);
    return "https://" + std::string{text};
}

std::string site_of(std::string_view address) {
    const auto url = net::read_url(address);
    if (!url) return std::string{address};
    std::string_view host = url->host;
    while (host.starts_with("www."))
        host.remove_prefix(4);
    return std::string{host};
}

}  // namespace browser
