#pragma once

#include <stop_token>

namespace net {

// After standby the network comes some seconds later. Waits for it, but not for ever; false when there was
// one all the time.
bool wait_for_network(const std::stop_token& stop);

}  // namespace net
