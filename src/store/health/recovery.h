#pragma once

#include <filesystem>

#include "base/json.h"

// The ways back for a workspace that does not open. Each prepares a copy beside it; the next start puts that
// in its place when nothing has changed since (installation.h).
namespace health {

// The newest copy that can be used, or the one that was chosen. Gives {filename, createdAt, ready}.
Json prepare_latest_backup(const std::filesystem::path& profile, std::string_view chosen = {});

// Marks `workspace.repaired.sqlite3` as the one to install, made from the files that `source` describes.
void mark_ready(const std::filesystem::path& profile, const Json& source);

// What is wrong with a workspace that does not open, so that only ways are offered that can help:
// {cause, repair, copies}. The cause is "damaged", "key" (nothing opens with the user's key), "newer",
// "foreign" or "missing".
Json examine_workspace(const std::filesystem::path& profile);

}  // namespace health
