#pragma once

#include <functional>
#include <stop_token>

#include "store/profile.h"

namespace app {

// Work that removes what a crash, or a start before this one, left in the profile and nobody needs. To be
// called before the first run begins, and before anybody can work: that is how much of it is known to be
// left.
std::function<void(const std::stop_token&)> sweep(const store::Profile& profile);

}  // namespace app
