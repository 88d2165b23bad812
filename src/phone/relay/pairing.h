#pragma once

#include <string>

#include "store/connection.h"

// The settings row "mobile-relay": what this computer is called at the relay, its keys, and whether phones
// come that way.
namespace phone {

Json pair_mobile_relay(store::Connection& db);  // made when there is none that can be used
Json set_relay_enabled(store::Connection& db, bool is_on);
void forget_relay(store::Connection& db);

// "https://relay.example"; empty while there is none.
std::string resolve_relay_server_address(const Json& pairing);

}  // namespace phone
