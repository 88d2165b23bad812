#pragma once

#include "net/form.h"
#include "net/hosts.h"
#include "promotion/publishing/api_calls.h"
#include "promotion/publishing/network.h"

// Functions shared by the requests to all networks.
namespace networks {

using publishing::call_api;
using publishing::MediaItem;
using publishing::Posting;

inline std::string credential(const Json& channel, const char* name) {
    return std::string{base::text(base::member(channel, "credentials"), name)};
}

// Returns an address at a host that net::service_origin() knows.
inline std::string service_url(const char* host, std::string_view path, const net::Fields& query = {}) {
    std::string service_url = net::service_origin(host);
    service_url += path;
    return query.empty() ? service_url : service_url + '?' + net::encode_fields(query);
}

net::Request post_request(const Posting& posting, std::string url);  // a POST without a body
net::Request fields_request(const Posting& posting, std::string url, const net::Fields& fields);
net::Request json_request(const Posting& posting, std::string url, const Json& body);
net::Request form_request(const Posting& posting, std::string url, net::MultipartForm form);
void add_media(net::MultipartForm& form, std::string_view name, const MediaItem& item,
               const net::Part& content);

}  // namespace networks
