#include "promotion/networks/accounts.h"

#include "base/failure.h"
#include "base/ids.h"
#include "promotion/connected/ask.h"
#include "promotion/connected/tokens.h"

namespace networks {

Access access_to(const Posting& posting) {
    store::Record account = connected::account_of_channel(posting.profile, posting.channel);
    std::string token = connected::token_of_account(posting.profile, *account);
    return {std::move(account), std::move(token)};
}

std::string check_account(store::Profile& profile, const Json& channel, const std::stop_token&) {
    const store::Record account = connected::account_of_channel(profile, channel);
    const Json identity = connected::ask_identity(profile, *account);
    for (const char* const member : {"email", "mail", "name", "displayName"})
        if (const auto name = base::optional_text(identity, member)) return *name;
    return "Authorized account";
}

net::Request service_request(const Posting& posting, const Access& access, std::string url,
                             const char* method) {
    net::Request request = connected::request_to(std::move(url), access.token, method);
    request.stop = posting.stop;
    return request;
}

net::Request service_request(const Posting& posting, const Access& access, std::string url,
                             const Json& body) {
    net::Request request = connected::request_with_json(std::move(url), access.token, body);
    request.stop = posting.stop;
    return request;
}

std::string checked_address(std::string_view purpose, const std::string& address) {
    if (!net::read_url(address)) throw Failure{"Service upload address is invalid"};
    const auto url = net::handed_out(purpose, address);
    if (!url) throw Failure{"Service returned an unexpected upload host"};
    return url->text();
}

}  // namespace networks
