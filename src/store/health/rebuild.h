#pragma once

#include <filesystem>
#include <vector>

#include "store/connection.h"

namespace health {

// What cannot be read either ends the work, as nothing may get lost unnoticed, or is left out and counted.
enum class Unreadable { refuse, leave_out };

// Fills an empty database with all that can be read of a damaged workspace, record by record. Records that
// are missing or were altered come from the first of `backups` that has them, put to rest as after a restore.
//
// Gives {tables: [{table, rows, fromBackup, missing}], moved, dropped, fromBackup, agentsFromBackup, missing,
// healthyBackup, mayLackMore}: the last is true where no index could tell what else there was.
Json rebuild(store::Connection& damaged, store::Connection& copy,
             const std::vector<std::filesystem::path>& backups, Unreadable unreadable);

// Whether records are there and none opens with the user's key.
bool is_key_lost(store::Connection& db);

}  // namespace health
