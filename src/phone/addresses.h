#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace phone {

// Where phones find this computer. Nothing is sent to find out; what is not there gives nothing.
std::optional<std::string> lan_phone_url(int port);        // "http://192.168.1.20:7731"
std::optional<std::string> tailscale_phone_url(int port);  // "http://100.80.1.2:7731"

// "192.168.1" for a computer at a private address.
std::optional<std::string> home_network();

// Only this computer itself, for whom Tailscale and the relay speak, and the person's Tailscale network.
bool may_call(std::string_view peer);

}  // namespace phone
