#pragma once

#include "runs/queue.h"

namespace runs {

// All that follows from a finished task beside its own record: a title, a review, a summary, the next part of
// its work, a notification. None of it can spoil the task.
void follow_up(store::Profile& profile, Queue& queue, const Json& task);

}  // namespace runs
