#pragma once

#include "store/connection.h"

namespace teams {

// Posts the answer of a finished team, or the reason why it stopped, in the chat in which it was started.
// `task` is the team's last task.
void post_outcome(store::Connection& db, const Json& run, const Json& task);

}  // namespace teams
