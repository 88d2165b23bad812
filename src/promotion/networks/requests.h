#pragma once

#include "net/form.h"
#include "net/hosts.h"
#include "promotion/publishing/network.h"
#include "promotion/publishing/reply.h"

// Functions shared by the requests to all networks.
namespace networks {

using publishing::ask;
using publishing::MediaItem;
using publishing::Posting;

inline std::string key(const Json& channel, const char* name) {
    return std::string{base::text(base::member(channel, "credentials"), name)};
}

// Returns an address at a host that net::outside() knows.
inline std::string address(const char* host, std::string_view path, const net::Fields& query = {}) {
    std::string address = net::outside(host);
    address += path;
    return query.empty() ? address : address + '?' + net::write_fields(query);
}

net::Request request_for(const Posting& posting, std::string url);  // a POST without a body
net::Request with_fields(const Posting& posting, std::string url, const net::Fields& fields);
net::Request with_json(const Posting& posting, std::string url, const Json& body);
net::Request with_form(const Posting& posting, std::string url, net::Form form);
void add_media(net::Form& form, std::string_view name, const MediaItem& item, const net::Part& content);

}  // namespace networks
