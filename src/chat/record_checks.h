#pragma once

#include "store/connection.h"

namespace chat {

// Saves a record that the front end sends, {kind, value}, after the checks of its kind. What only the app
// sets stays as it is stored. Fails with the sentence of the first check that does not pass.
void save_checked_record(store::Connection& db, const Json& payload);

// Looks at the disk, so it comes before the lock.
void check_project_folder(const Json& project);

}  // namespace chat
