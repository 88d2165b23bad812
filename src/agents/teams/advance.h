#pragma once

#include "runs/after_run.h"

namespace teams {

// Moves the team of a finished task to its next stage, or to its end. If that fails, the team is blocked and
// all other changes are rolled back.
void advance(runs::FinishedRun& run);

// Returns the names of the plugins that the user has enabled, as they are listed for the lead.
std::string list_plugins();

}  // namespace teams
