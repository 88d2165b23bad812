#pragma once

#include <string>
#include <vector>

#include "providers/agent_run.h"

namespace providers {

// What the person and their project forbid a program in its settings (`permissions.deny`), as its rules. They
// hold for every agent, also where it gets none of these settings otherwise: a rule like that can only take
// something away.
std::vector<std::string> forbidden_by_settings(const AgentRun& agent, const platform::ProgramHome& program);

}  // namespace providers
