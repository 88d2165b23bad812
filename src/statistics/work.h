#pragma once

#include "store/workspace.h"

namespace statistics {

// What agents did in the last `days` days, today included, beside the same time before: by day, agent,
// project, model and account, the longest runs, and an estimate of what their programs saved.
Json summarize_work(store::Workspace& workspace, std::uint64_t days);

}  // namespace statistics
