#pragma once

#include <filesystem>
#include <vector>

#include "store/connection.h"

namespace health {

// How to treat data that can't be read: fail, so that nothing gets lost unnoticed, or omit and count it.
enum class OnUnreadable { fail, skip };

// Fills an empty database with everything that can be read of a damaged workspace, record by record. Missing
// or altered records come from the first of `backups` that has them, adapted as after a restore.
//
// Returns {tables: [{table, rows, fromBackup, missing}], moved, dropped, fromBackup, agentsFromBackup,
// missing, healthyBackup, mayLackMore}. `mayLackMore` is true if no index could tell what else there was.
Json rebuild(store::Connection& damaged, store::Connection& copy,
             const std::vector<std::filesystem::path>& backups, OnUnreadable on_unreadable);

// Whether there are records, but none opens with the user's key.
bool is_key_lost(store::Connection& db);

}  // namespace health
