#pragma once

#include "promotion/connected_accounts/accounts.h"
#include "promotion/networks/requests.h"

// Functions for channels that post through a connected account.
namespace networks {

struct Access {
    store::Record account;
    std::string token;
};
Access access_to(const Posting& posting);  // fails if the account is no longer the approved one

std::string check_account(store::Profile& profile, const Json& channel, const std::stop_token& stop);

// Create an authorized request to the account's service.
net::Request service_request(const Posting& posting, const Access& access, std::string url,
                             const char* method = "GET");
net::Request service_request(const Posting& posting, const Access& access, std::string url, const Json& body);

// Returns an upload address from the service. Fails if it isn't allowed for this purpose
// (net::allowed_service_url).
std::string allowed_upload_url(std::string_view purpose, const std::string& given_url);

}  // namespace networks
