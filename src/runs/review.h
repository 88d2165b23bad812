#pragma once

#include "store/profile.h"

namespace runs {

// Starts a run in which the agent's advisor reviews a completed answer. Returns false if there is no advisor,
// or nothing to review.
bool start_review(store::Profile& profile, const Json& task);

}  // namespace runs
