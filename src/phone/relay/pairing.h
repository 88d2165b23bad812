#pragma once

#include <string>

#include "store/connection.h"

// The settings row "mobile-relay": this computer's id and keys for the relay, and whether phones may use it.
namespace phone {

Json pair_mobile_relay(store::Connection& db);  // created if it is missing or unusable
Json set_relay_enabled(store::Connection& db, bool is_on);
void delete_relay_pairing(store::Connection& db);

// Returns an address such as "https://relay.example", empty if there is none.
std::string resolve_relay_server_address(const Json& pairing);

}  // namespace phone
