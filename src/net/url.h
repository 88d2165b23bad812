#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace net {

// A web address as the HTTP client will understand it, so that what was checked is what is connected to.
struct Url {
    std::string scheme;  // lower case
    std::string host;    // lower case, international names in their ASCII form, IPv6 in brackets
    int port = 0;        // the scheme's own when none was given
    std::string path;    // begins with "/"
    std::optional<std::string> query;  // what follows "?", also when that is empty
    std::string fragment;
    bool has_login = false;  // a name or password before the host
    bool has_port = false;   // another port than the scheme's own

    std::string origin() const;  // "https://example.com", with the port when it is not the scheme's own
    std::string target() const;  // path and query
    std::string text() const;    // normalised, without login and fragment
};

// Any address that names a host, whatever its scheme.
std::optional<Url> read_url(std::string_view text);

// What a link or redirect found at `base` leads to.
std::optional<Url> read_url(std::string_view reference, const Url& base);

// Hosts as read_url() gives them, or the text of an IP address. Names tell only so much: what they resolve to
// is checked by the HTTP client, see Request::reach.
bool is_local_host(std::string_view host);    // this machine only
bool is_private_host(std::string_view host);  // this machine, private, link-local and other non-public ranges

// Whether a key of the person's may be sent to that address of their own service: https, a host and perhaps a
// path, nothing else.
bool may_get_key(std::string_view address);

std::string percent_encode(std::string_view text);  // all but letters, digits and "-._~"
std::string percent_decode(std::string_view text);

}  // namespace net
