#pragma once

#include <stop_token>

#include "store/workspace.h"

namespace store {

// Whether that many bytes fit on the disk of this file or folder and leave room for everybody's own work. A
// full disk would keep the workspace from saving anything.
bool has_room(const std::filesystem::path& place, std::uintmax_t bytes);

// The kind of a failure of SQLite, which doesn't tell a full disk from other troubles.
inline constexpr const char* database_refused = "database";
bool has_database_refused(const std::exception& failure);

// What was deleted leaves pages in the file that hold nothing; later records use them again. When they are
// many, as after an import that was let go, this gives them back to the disk, in short steps. Before that it
// takes back what an import could not take back itself.
void give_back_room(Workspace& workspace, const std::stop_token& stop = {});

// Makes a file without free pages. Only for one that nobody else uses.
void drop_free_pages(Connection& db);

}  // namespace store
