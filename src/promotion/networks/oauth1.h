#pragma once

#include "net/form.h"

namespace networks {

// The four keys of an app and its user at X, as its channels have them.
struct Keys {
    std::string app;
    std::string app_secret;
    std::string token;
    std::string token_secret;
};

// The `Authorization` of one request (RFC 5849): the address without its query, whose fields are given apart.
std::string sign_request(const Keys& keys, std::string_view method, std::string_view address,
                         const net::Fields& query, const std::string& nonce, std::int64_t time);

}  // namespace networks
