#pragma once

#include "store/connection.h"

// People look into one copy after the other until they find the one they need. Each time the present state is
// kept, although it is only the copy that they looked into last.
namespace health {

// Notes in a copy that is about to be restored what it holds.
void note_contents(store::Connection& db);

// Whether all that the person has in a workspace is still as such a copy brought it.
bool is_unchanged_copy(store::Connection& db);

}  // namespace health
