#pragma once

#include <cstdint>

namespace platform {

// Whether the process with that id runs and is the one that had it at that time, in seconds: ids come round
// again. A minute is allowed for a clock that was set.
bool is_running(std::int64_t id, std::int64_t at);

}  // namespace platform
