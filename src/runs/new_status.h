#pragma once

#include "store/connection.h"

namespace runs {

// Saves a task whose status has changed, and the time of the change. Call within a savepoint.
void save_new_status(store::Connection& db, const Json& task);

}  // namespace runs
