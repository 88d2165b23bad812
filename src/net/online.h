#pragma once

#include <stop_token>

namespace net {

// Whether the system has a route to the internet, or to the proxy. Sends nothing there.
bool is_online();

// Waits up to a minute for the network, which takes some seconds after standby. Returns false if it was there
// from the start, or if `stop` was requested.
bool wait_for_network(const std::stop_token& stop);

}  // namespace net
