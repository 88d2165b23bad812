#pragma once

#include "promotion/connected/accounts.h"
#include "promotion/networks/requests.h"

// Channels that post through an account which the person has connected.
namespace networks {

struct Access {
    store::Record account;
    std::string token;
};
Access access_to(const Posting& posting);  // fails when the account isn't the approved one any more

std::string check_account(store::Profile& profile, const Json& channel, const std::stop_token& stop);

// A request to such a service.
net::Request service_request(const Posting& posting, const Access& access, std::string url,
                             const char* method = "GET");
net::Request service_request(const Posting& posting, const Access& access, std::string url, const Json& body);

// An address that the service names for an upload of this purpose (net::handed_out).
std::string checked_address(std::string_view purpose, const std::string& address);

}  // namespace networks
