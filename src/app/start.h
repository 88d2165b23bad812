#pragma once

#include "store/connection.h"

namespace app {

// Prepares the process. Call first in main(). From then on SIGPIPE is ignored, and an uncaught exception ends
// the process with its message and status 101.
void initialize_process();

// Saves in the workspace how long this start took, once per process. Keeps the newest ten starts.
void record_startup_duration(store::Connection& db);

}  // namespace app
