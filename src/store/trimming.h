#pragma once

#include <stop_token>

#include "store/workspace.h"

namespace store {

// What was sent is the largest part of a run's record. It goes a month after the run has ended. Goes on where
// the last pass has stopped, in short steps.
void trim_old_runs(Workspace& workspace, const std::stop_token& stop);

}  // namespace store
