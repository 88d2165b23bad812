#pragma once

#include <stop_token>

#include "store/workspace.h"

namespace store {

// Removes the request from the records of runs that ended over a month ago, since it is the largest part.
// Works in short steps and continues where the last pass stopped.
void trim_old_runs(Workspace& workspace, const std::stop_token& stop);

}  // namespace store
