#pragma once

#include "runs/after_run.h"

namespace teams {

// Takes the team of a finished task to its next stage, or to its end. A stage that can't go on blocks the
// team and leaves nothing else behind.
void advance(runs::Finished& run);

// Names of the plugins that the user has switched on, as the lead gets to know them.
std::string plugin_list();

}  // namespace teams
