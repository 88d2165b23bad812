#pragma once

#include <stop_token>

namespace net {

// Whether the system knows a way to the internet, or to the proxy that leads there. Nothing is sent there.
bool is_online();

// After standby the network comes some seconds later. Waits for it, but not for ever; false when there was
// one all the time.
bool wait_for_network(const std::stop_token& stop);

}  // namespace net
