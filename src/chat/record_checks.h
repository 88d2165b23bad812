#pragma once

#include "store/connection.h"

namespace chat {

// Saves a record from the front end, {kind, value}, after validating it. Members that only the app sets keep
// their stored values. Fails with the message of the first check that doesn't pass.
void save_checked_record(store::Connection& db, const Json& payload);

// Fails if the project's folder doesn't exist. Reads the disk, so call it before locking the workspace.
void check_project_folder(const Json& project);

}  // namespace chat
