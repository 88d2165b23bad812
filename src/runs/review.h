#pragma once

#include "store/profile.h"

namespace runs {

// Lets the agent's advisor look at a completed answer, as a run of its own. False when the agent has no
// advisor or the answer needs no look.
bool start_review(store::Profile& profile, const Json& task);

}  // namespace runs
