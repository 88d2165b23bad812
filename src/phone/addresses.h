#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace phone {

// Return the address at which phones reach this computer, nullopt if there is none. They send nothing.
std::optional<std::string> lan_phone_url(int port);        // "http://192.168.1.20:7731"
std::optional<std::string> tailscale_phone_url(int port);  // "http://100.80.1.2:7731"

// Returns the first three numbers of a private address, such as "192.168.1"; nullopt for a public one.
std::optional<std::string> home_network();

// Whether this IP address may send requests. Allows the user's Tailscale network and this computer itself,
// which forwards requests from Tailscale and the relay.
bool is_allowed_peer(std::string_view peer);

}  // namespace phone
