#pragma once

#include <stop_token>

#include "store/workspace.h"

namespace store {

// Whether `bytes` fit on the disk of this path and leave some space for others. On a full disk, the workspace
// could not save anything.
bool has_disk_space(const std::filesystem::path& path, std::uintmax_t bytes);

// Failure::kind of SQLite errors. SQLite doesn't tell a full disk from other problems.
inline constexpr const char* database_error_kind = "database";
bool is_database_error(const std::exception& failure);

// Returns free pages of the database file to the disk, in short steps, if there are many, as after a canceled
// import. First cleans up after imports that could not do so themselves.
void shrink_workspace(Workspace& workspace, const std::stop_token& stop = {});

// Removes all free pages from a file that nobody else uses.
void vacuum(Connection& db);

}  // namespace store
