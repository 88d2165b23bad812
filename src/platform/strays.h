#pragma once

#include <sys/types.h>

// Children that outlive whom they belong to, for a moment.
namespace platform {

// From now on the keeper of every child holds this open file too. A lock on it then tells whether anything is
// left of the children of an app that has died.
void share_with_keepers(int descriptor);

// Kills what a keeper has left that was killed itself. Returns when nothing of it is to be seen, or after
// some seconds.
void end_strays(pid_t keeper);

}  // namespace platform
