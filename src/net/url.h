#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace net {

// A URL as the HTTP client understands it, so that the host that was checked is the one it connects to.
struct Url {
    std::string scheme;  // lower case
    std::string host;    // lower case, international names in their ASCII form, IPv6 in brackets
    int port = 0;        // the scheme's default if none is given
    std::string path;    // begins with "/"
    std::optional<std::string> query;  // text after "?", which may be empty
    std::string fragment;
    bool has_login = false;  // a user name or password before the host
    bool has_port = false;   // the port is not the scheme's default

    std::string origin() const;  // "https://example.com", with the port unless it is the default
    std::string target() const;  // path and query
    std::string text() const;    // normalized, without login and fragment

    // Returns the host as system functions take it, with an IPv6 address outside brackets.
    std::string bare_host() const;
};

// Parses a URL of any scheme. nullopt if it is invalid or names no host.
std::optional<Url> parse_url(std::string_view text);

// Resolves a link or redirect found at `base`.
std::optional<Url> parse_url(std::string_view reference, const Url& base);

// For hosts from parse_url(), or the text of an IP address. A public name may still resolve to a private
// address, which the HTTP client checks (Request::allowed_hosts).
bool is_local_host(std::string_view host);    // this machine only
bool is_private_host(std::string_view host);  // this machine, private, link-local and other non-public ranges

// Whether the user's key may be sent to this address of their own service. It must be https, without login,
// query and fragment.
bool may_receive_key(std::string_view address);

std::string percent_encode(std::string_view text);  // all but letters, digits and "-._~"
std::string percent_decode(std::string_view text);

}  // namespace net
