#pragma once

#include <sys/types.h>

// Cleanup of children that outlive their keeper or the app for a moment.
namespace platform {

// Passes this open file to the keepers of all children started from now on. A lock on it then tells whether
// children of a crashed app are left.
void share_with_keepers(int descriptor);

// Kills the processes that a killed keeper has left. Returns when none is left, or after 5 seconds.
void kill_orphans(pid_t keeper);

}  // namespace platform
