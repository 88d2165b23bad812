#pragma once

#include <filesystem>

namespace health {

// Puts a prepared copy, `workspace.repaired.sqlite3`, in the place of the workspace when its manifest fits:
// the copy is the one that was prepared, and the workspace has not changed since. What was there is set aside
// in the backups folder. When it was interrupted, the next start goes on with it.
void install_prepared_copy(const std::filesystem::path& profile);

}  // namespace health
