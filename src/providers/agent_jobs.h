#pragma once

#include <filesystem>
#include <vector>

#include "base/background.h"

// Cleanup of the job folders that agent programs leave in their homes. A folder is stale if nothing in it was
// written for 15 minutes.
namespace providers {

// Returns the regular files at or below a path, up to seven levels deep. Follows symlinks.
std::vector<std::filesystem::path> list_files_under(const std::filesystem::path& path);

// Returns work that removes stale job folders. Covers only folders that exist at the time of this call. Call
// it before the first run, because a later folder may belong to a run that is merely silent.
base::Background::Work stale_job_cleanup(const std::filesystem::path& profile_folder);

}  // namespace providers
