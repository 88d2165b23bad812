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
    std::string path;    // with its query; begins with "/"
    std::string fragment;
    bool has_login = false;  // a name or password before the host
    bool has_port = false;   // another port than the scheme's own

    std::string text() const;  // normalised, without login and fragment
};

std::optional<Url> read_url(std::string_view text);

// Addresses of this machine and of networks that are not public, however they are written.
bool is_local_host(std::string_view host);    // this machine only
bool is_private_host(std::string_view host);  // this machine, private, link-local and other non-public ranges

std::string percent_encode(std::string_view text);
std::string percent_decode(std::string_view text);

}  // namespace net
