#pragma once

#include <filesystem>
#include <functional>

#include "base/json.h"

namespace health {

// Whether a browser runs with this profile folder.
using IsBrowserRunning = std::function<bool(const std::filesystem::path& browser_profile)>;

// What the profile takes on the disk and what of it can be freed: caches of browsers that do not run,
// automatic backups except the last two, and restore points that nobody has touched for 30 days.
Json space_usage(const std::filesystem::path& profile, const IsBrowserRunning& is_browser_running);

// Frees that. Tells how much it was, and the usage `after`.
Json free_space(const std::filesystem::path& profile, const IsBrowserRunning& is_browser_running);

}  // namespace health
