#pragma once

#include <filesystem>

#include "base/json.h"

// Ways to recover a workspace that can't be opened. Each prepares a copy beside it, which the next start
// installs if nothing has changed since (installation.h).
namespace health {

// Prepares the newest usable backup, or the chosen one. Returns {filename, createdAt, ready}.
Json prepare_latest_backup(const std::filesystem::path& profile, std::string_view chosen = {});

// Marks `workspace.repaired.sqlite3` for installation. `source` describes the files from which it was made.
void mark_ready(const std::filesystem::path& profile, const Json& source);

// Tells why a workspace can't be opened, so that only useful remedies are offered. Returns {cause, repair,
// copies}. The cause is "damaged", "key" (nothing opens with the user's key), "newer", "foreign", "missing",
// "read-only" or "full" (no disk space).
Json examine_workspace(const std::filesystem::path& profile);

}  // namespace health
