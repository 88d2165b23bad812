#pragma once

#include <cstdint>

namespace platform {

// Whether the process with this id is running and is the one that had the id at time `at`, in seconds since
// 1970. Ids are reused. Allows for a clock change of up to a minute.
bool is_running(std::int64_t id, std::int64_t at);

}  // namespace platform
