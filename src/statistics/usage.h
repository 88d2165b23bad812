#pragma once

#include "store/workspace.h"

namespace statistics {

// Returns the usage of runs since that time (seconds since 1970) by account, agent, model and subscription.
Json report_usage(store::Workspace& workspace, std::uint64_t since);

}  // namespace statistics
