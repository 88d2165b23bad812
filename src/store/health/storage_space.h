#pragma once

#include <filesystem>
#include <functional>

#include "base/json.h"

namespace health {

// Whether a browser runs with this profile folder.
using IsBrowserRunning = std::function<bool(const std::filesystem::path& browser_profile)>;

// Returns the disk usage of the profile and how much of it can be freed: caches of browsers that don't run,
// automatic backups except the last two, and restore points unused for 30 days.
Json space_usage(const std::filesystem::path& profile, const IsBrowserRunning& is_browser_running);

// Frees that space. Returns {freed, after}, where `after` is the new usage.
Json free_space(const std::filesystem::path& profile, const IsBrowserRunning& is_browser_running);

}  // namespace health
