#include "promotion/networks/accounts.h"

#include "base/failure.h"
#include "base/ids.h"
#include "promotion/connected_accounts/api_calls.h"
#include "promotion/connected_accounts/tokens.h"

namespace networks {

Access access_to(const Posting& posting) {
    store::Record account = connected_accounts::account_of_channel(posting.profile, posting.channel);
    std::string token = connected_accounts::token_of_account(posting.profile, *account);
    return {std::move(account), std::move(token)};
}

std::string check_account(store::Profile& profile, const Json& channel, const std::stop_token&) {
    const store::Record account = connected_accounts::account_of_channel(profile, channel);
    const Json identity = connected_accounts::fetch_identity(profile, *account);
    for (const char* const member : {"email", "mail", "name", "displayName"})
        if (const auto name = base::optional_text(identity, member)) return *name;
    return "Authorized account";
}

net::Request service_request(const Posting& posting, const Access& access, std::string url,
                             const char* method) {
    net::Request request = connected_accounts::authorized_request(std::move(url), access.token, method);
    request.stop = posting.stop;
    return request;
}

net::Request service_request(const Posting& posting, const Access& access, std::string url,
                             const Json& body) {
    net::Request request = connected_accounts::authorized_json_request(std::move(url), access.token, body);
    request.stop = posting.stop;
    return request;
}

std::string allowed_upload_url(std::string_view purpose, const std::string& given_url) {
    if (!net::parse_url(given_url)) throw Failure{"Service upload address is invalid"};
    const auto url = net::allowed_service_url(purpose, given_url);
    if (!url) throw Failure{"Service returned an unexpected upload host"};
    return url->text();
}

}  // namespace networks
