#include "promotion/networks/oauth1.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/ids.h"
#include "base/text.h"
#include "ciphers/ciphers.h"
#include "net/url.h"

namespace networks {

std::string sign_request(const Keys& keys, std::string_view method, std::string_view url,
                         const net::Fields& query, const std::string& nonce, std::int64_t time) {
    using net::percent_encode;
    net::Fields signing{{"oauth_consumer_key", keys.app},
                        {"oauth_nonce", nonce},
                        {"oauth_signature_method", "HMAC-SHA1"},
                        {"oauth_timestamp", std::to_string(time)},
                        {"oauth_token", keys.token},
                        {"oauth_version", "1.0"}};
    net::Fields all;
    for (const net::Fields* const fields : {&std::as_const(signing), &query})
        for (const auto& [name, value] : *fields)
            all.emplace_back(percent_encode(name), percent_encode(value));
    std::ranges::sort(all);
    std::vector<std::string> pairs;
    for (const auto& [name, value] : all)
        pairs.push_back(name + '=' + value);

    const std::string signed_text =
        fmt::format("{}&{}&{}", method, percent_encode(url), percent_encode(base::join(pairs, "&")));
    const std::string key = percent_encode(keys.app_secret) + '&' + percent_encode(keys.token_secret);
    signing.emplace_back("oauth_signature", base::base64(ciphers::module().hmac_sha1(key, signed_text)));

    std::vector<std::string> entries;
    for (const auto& [name, value] : signing)
        entries.push_back(fmt::format("{}=\"{}\"", name, percent_encode(value)));
    return "OAuth " + base::join(entries, ", ");
}

}  // namespace networks
