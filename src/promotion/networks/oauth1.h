#pragma once

#include "net/form.h"

namespace networks {

// The four OAuth keys of an app and its user at X, as stored in the channel.
struct Keys {
    std::string app;
    std::string app_secret;
    std::string token;
    std::string token_secret;
};

// Returns the `Authorization` header of a request (RFC 5849). `url` doesn't include the query.
std::string sign_request(const Keys& keys, std::string_view method, std::string_view url,
                         const net::Fields& query, const std::string& nonce, std::int64_t time);

}  // namespace networks
