#pragma once

#include <functional>
#include <stop_token>

#include "store/profile.h"

namespace app {

// Returns work that deletes files which a crash or an earlier start has left in the profile. It determines
// them right away, so call it before the first run starts and before the user can do anything.
std::function<void(const std::stop_token&)> stale_file_cleanup(const store::Profile& profile);

}  // namespace app
