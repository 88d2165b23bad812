#pragma once

#include <filesystem>

namespace health {

// Replaces the workspace by the prepared copy `workspace.repaired.sqlite3` if its manifest matches: it is the
// copy that was prepared, and the workspace has not changed since. Moves the old files to the backups folder.
// If interrupted, the next start continues.
void install_prepared_copy(const std::filesystem::path& profile);

}  // namespace health
