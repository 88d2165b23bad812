#pragma once

#include "store/workspace.h"

namespace statistics {

// Summarizes the agents' work in the last `days` days, including today: by day, agent, project, model and
// account, with the longest runs, an estimate of saved tokens, and the totals of the same period before.
Json summarize_work(store::Workspace& workspace, std::uint64_t days);

}  // namespace statistics
