#include "net/url.h"

#include <algorithm>
#include <arpa/inet.h>
#include <array>
#include <cctype>
#include <charconv>
#include <cstring>
#include <unicode/uidna.h>

#include "base/text.h"
#include "net/curl.h"

namespace net {

namespace {

struct CurlUrl {
    CURLU* handle = curl().url();
    CurlUrl() = default;
    CurlUrl(const CurlUrl&) = delete;
    ~CurlUrl() { curl().url_cleanup(handle); }

    bool set(const std::string& address) {
        constexpr unsigned flags = CURLU_NON_SUPPORT_SCHEME | CURLU_URLENCODE;
        return curl().url_set(handle, CURLUPART_URL, address.c_str(), flags) == CURLUE_OK;
    }
    std::optional<std::string> get(CURLUPart part) const {
#ifdef CURLU_GET_EMPTY
        constexpr unsigned flags = CURLU_GET_EMPTY;  // without it, newer versions drop a lone "?"
#else
        constexpr unsigned flags = 0;
#endif
        char* found = nullptr;
        if (curl().url_get(handle, part, &found, flags) != CURLUE_OK) return std::nullopt;
        std::string text = found;
        curl().free(found);
        return text;
    }
};

bool is_ascii(std::string_view text) {
    return std::none_of(text.begin(), text.end(), [](unsigned char c) { return c >= 0x80; });
}

std::optional<std::string> ascii_name(const std::string& host) {
    UErrorCode error = U_ZERO_ERROR;
    static UIDNA* const rules = uidna_openUTS46(UIDNA_NONTRANSITIONAL_TO_ASCII | UIDNA_CHECK_BIDI, &error);
    if (!rules) return std::nullopt;
    std::array<char, 256> name;
    UIDNAInfo info = UIDNA_INFO_INITIALIZER;
    error = U_ZERO_ERROR;
    const int length = uidna_nameToASCII_UTF8(rules, host.data(), static_cast<int>(host.size()), name.data(),
                                              name.size(), &info, &error);
    if (U_FAILURE(error) || info.errors || length <= 0) return std::nullopt;
    return std::string(name.data(), static_cast<std::size_t>(length));
}

// Whether the last label is a number. Browsers and some resolvers read such a host as an IPv4 address.
bool ends_in_number(std::string_view host) {
    const std::string_view last = host.substr(host.rfind('.') + 1);
    return !last.empty() &&
           std::all_of(last.begin(), last.end(), [](unsigned char c) { return std::isdigit(c); });
}

int default_port(std::string_view scheme) {
    if (scheme == "http" || scheme == "ws") return 80;
    if (scheme == "https" || scheme == "wss" || scheme == "webcal") return 443;
    return 0;
}

std::optional<Url> read_parts(CurlUrl& parts, bool is_normalized = false) {
    const auto scheme = parts.get(CURLUPART_SCHEME);
    auto host = parts.get(CURLUPART_HOST);
    if (!scheme || !host || host->empty()) return std::nullopt;

    // The ASCII form may be an unusual notation of an IP address, which only a second parse normalizes.
    std::string plain = *host;
    if (!is_ascii(plain)) {
        const auto name = ascii_name(plain);
        if (!name) return std::nullopt;
        plain = *name;
    }
    if (plain.ends_with('.') && ends_in_number(std::string_view{plain}.substr(0, plain.size() - 1)))
        plain.pop_back();
    if (plain != *host) {
        if (is_normalized || curl().url_set(parts.handle, CURLUPART_HOST, plain.c_str(), 0) != CURLUE_OK)
            return std::nullopt;
        const auto normalized = parts.get(CURLUPART_URL);
        if (!normalized || !parts.set(*normalized)) return std::nullopt;
        return read_parts(parts, true);
    }

    Url url;
    url.scheme = base::ascii_lower(*scheme);
    url.host = base::ascii_lower(plain);
    in_addr ipv4;
    if (ends_in_number(url.host) && ::inet_pton(AF_INET, url.host.c_str(), &ipv4) != 1) return std::nullopt;
    const int standard_port = default_port(url.scheme);
    url.port = standard_port;
    if (const auto port = parts.get(CURLUPART_PORT)) {
        std::from_chars(port->data(), port->data() + port->size(), url.port);
        url.has_port = url.port != standard_port;
    }
    url.path = parts.get(CURLUPART_PATH).value_or("/");
    url.query = parts.get(CURLUPART_QUERY);
    url.fragment = parts.get(CURLUPART_FRAGMENT).value_or("");
    url.has_login = !parts.get(CURLUPART_USER).value_or("").empty() ||
                    !parts.get(CURLUPART_PASSWORD).value_or("").empty();
    return url;
}

// Returns the address in the form that curl parses. nullopt if it has a backslash, which browsers read as a
// slash and curl doesn't.
std::optional<std::string> prepare_url(std::string_view text) {
    if (text.find('\0') != std::string_view::npos) return std::nullopt;
    if (text.substr(0, text.find_first_of("?#")).find('\\') != std::string_view::npos) return std::nullopt;
    // curl would encode spaces as "+", which is only for forms.
    return base::replace_all(std::string{base::trim(text)}, " ", "%20");
}

bool is_private_ipv4(std::uint32_t address) {
    const auto is_in_network = [&](std::uint32_t network, int bits) {
        return (address ^ network) >> (32 - bits) == 0;
    };
    return is_in_network(0x00000000, 8) || is_in_network(0x0A000000, 8) || is_in_network(0x7F000000, 8) ||
           is_in_network(0xAC100000, 12) || is_in_network(0xC0A80000, 16) || is_in_network(0xA9FE0000, 16) ||
           is_in_network(0x64400000, 10) || is_in_network(0xE0000000, 3);
}

struct Ip {
    std::optional<std::uint32_t> ipv4;  // also if embedded in an IPv6 address
    std::array<unsigned char, 16> ipv6{};
};

std::optional<Ip> read_ip(std::string_view host) {
    std::string text{host};
    if (text.starts_with('[') && text.ends_with(']')) text = text.substr(1, text.size() - 2);
    if (const auto zone = text.find('%'); zone != std::string::npos) text.resize(zone);
    Ip ip;
    std::uint32_t ipv4 = 0;
    if (::inet_pton(AF_INET, text.c_str(), &ipv4) == 1) {
        ip.ipv4 = ntohl(ipv4);
        return ip;
    }
    if (::inet_pton(AF_INET6, text.c_str(), ip.ipv6.data()) != 1) return std::nullopt;
    constexpr std::array<unsigned char, 12> mapped{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};
    constexpr std::array<unsigned char, 12> translated{0, 0x64, 0xFF, 0x9B};  // NAT64, for IPv6-only networks
    const auto begins_with = [&](const auto& prefix) {
        return std::equal(prefix.begin(), prefix.end(), ip.ipv6.begin());
    };
    if (begins_with(mapped) || begins_with(translated)) {
        std::memcpy(&ipv4, ip.ipv6.data() + 12, 4);
        ip.ipv4 = ntohl(ipv4);
    }
    return ip;
}

bool is_loopback_ipv6(const Ip& ip) {
    return ip.ipv6[15] == 1 &&
           std::all_of(ip.ipv6.begin(), ip.ipv6.end() - 1, [](unsigned char c) { return c == 0; });
}

bool is_private_ipv6(const Ip& ip) {
    const int first = ip.ipv6[0];
    const bool unspecified =
        std::all_of(ip.ipv6.begin(), ip.ipv6.end(), [](unsigned char c) { return c == 0; });
    return unspecified || is_loopback_ipv6(ip) || first == 0xFF || (first & 0xFE) == 0xFC ||
           (first == 0xFE && (ip.ipv6[1] & 0xC0) == 0x80);
}

std::string plain_name(std::string_view host) {
    while (host.ends_with('.'))
        host.remove_suffix(1);
    return base::ascii_lower(host);
}

}  // namespace

std::string Url::origin() const {
    return scheme + "://" + host + (has_port ? ":" + std::to_string(port) : "");
}
std::string Url::target() const {
    return query ? path + "?" + *query : path;
}
std::string Url::bare_host() const {
    return host.starts_with('[') ? host.substr(1, host.size() - 2) : host;
}
std::string Url::text() const {
    return origin() + target();
}

std::optional<Url> parse_url(std::string_view text) {
    const auto address = prepare_url(text);
    if (!address || address->find("://") == std::string::npos)
        return std::nullopt;  // curl would guess a scheme
    CurlUrl parts;
    if (!parts.set(*address)) return std::nullopt;
    return read_parts(parts);
}

std::optional<Url> parse_url(std::string_view reference, const Url& base) {
    const auto address = prepare_url(reference);
    CurlUrl parts;
    if (!address || !parts.set(base.text()) || !parts.set(*address)) return std::nullopt;
    return read_parts(parts);
}

bool is_local_host(std::string_view host) {
    if (const auto ip = read_ip(host)) return ip->ipv4 ? *ip->ipv4 >> 24 == 127 : is_loopback_ipv6(*ip);
    const std::string name = plain_name(host);
    return name == "localhost" || name.ends_with(".localhost");
}

bool is_private_host(std::string_view host) {
    if (const auto ip = read_ip(host)) return ip->ipv4 ? is_private_ipv4(*ip->ipv4) : is_private_ipv6(*ip);
    const std::string name = plain_name(host);
    if (name.find('.') == std::string::npos) return true;  // resolved only in the local network
    for (const char* suffix : {".localhost", ".local", ".lan", ".home.arpa", ".internal"})
        if (name.ends_with(suffix)) return true;
    return false;
}

bool may_receive_key(std::string_view address) {
    const std::optional<Url> url = parse_url(address);
    return url && url->scheme == "https" && !url->has_login &&
           address.find_first_of("?#") == std::string_view::npos;
}

std::string percent_encode(std::string_view text) {
    constexpr const char* digits = "0123456789ABCDEF";
    std::string encoded;
    for (const unsigned char c : text) {
        const bool plain = c < 0x80 && (std::isalnum(c) || std::strchr("-._~", c));
        if (plain && c) {
            encoded += static_cast<char>(c);
        } else {
            encoded += {'%', digits[c >> 4], digits[c & 15]};
        }
    }
    return encoded;
}

std::string percent_decode(std::string_view text) {
    std::string decoded;
    for (std::size_t i = 0; i < text.size(); ++i) {
        unsigned char byte = 0;
        const char* const digits = text.data() + i + 1;
        if (text[i] == '%' && i + 2 < text.size() &&
            std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2) {
            decoded += static_cast<char>(byte);
            i += 2;
        } else {
            decoded += text[i];
        }
    }
    return decoded;
}

}  // namespace net
