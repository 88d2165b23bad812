#pragma once

#include <string>
#include <vector>

#include "providers/agent_run.h"

namespace providers {

// Returns the rules with which the user and the project restrict a program in its settings
// (`permissions.deny`). They apply to every agent, even if it gets no other settings, because such rules
// can't allow anything.
std::vector<std::string> read_deny_rules(const AgentRun& agent, const platform::ProgramHome& program);

}  // namespace providers
