#pragma once

#include "store/health/database_files.h"
#include "store/health/rebuild.h"

namespace health {

// Rebuilds a damaged workspace into a copy, which the next start installs. Returns the report of rebuild().
// If the workspace is open and written to meanwhile, the copy is useless and made again, up to five times.
Json repair_workspace(const std::filesystem::path& profile, OnUnreadable on_unreadable,
                      DatabaseUse use = DatabaseUse::closed);

// Rebuilds a backup that can't be restored into a new one beside it, with everything that can be read.
// Returns the report and its `filename`.
Json repair_backup(const std::filesystem::path& profile, const std::string& filename);

}  // namespace health
