#pragma once

#include <filesystem>
#include <functional>

#include "base/json.h"

namespace health {

// Whether a browser runs with this profile folder.
using IsBrowserRunning = std::function<bool(const std::filesystem::path& browser_profile)>;

// What the profile takes on the disk and what of it can be freed: caches of browsers that do not run,
// automatic backups except the last two, and restore points that nobody has touched for 30 days.
//
// "usage" gives {kinds, freeable, total}; "free" frees it and gives {freed, after}.
Json storage_space(const std::filesystem::path& profile, std::string_view action,
                   const IsBrowserRunning& is_browser_running);

}  // namespace health
