#pragma once

#include "store/connection.h"

namespace runs {

// Stores a task that has come to another status, and when that was. The caller holds a savepoint around it.
void save_new_status(store::Connection& db, const Json& task);

}  // namespace runs
