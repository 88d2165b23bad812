#pragma once

#include "store/connection.h"

namespace app {

// The first thing that any run of the program does. From here on it ignores SIGPIPE, and what nobody catches
// ends it with its message and status 101.
void begin_process();

// Notes in the workspace how long this start took, once for the process. The newest ten starts are kept.
void record_start_time(store::Connection& db);

}  // namespace app
