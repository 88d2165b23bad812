#pragma once

#include "store/connection.h"

namespace teams {

// Writes the answer of a team that is done, or what stopped it, into the chat that it was started from.
// `task` is the one that ended last.
void post_outcome(store::Connection& db, const Json& run, const Json& task);

}  // namespace teams
