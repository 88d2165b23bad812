#pragma once

#include "platform/child.h"
#include "providers/agent_input.h"

namespace providers {

// Gives a started agent program its input, follows what it says and does into the task, and ends with its
// answer. What had come before a failure stays in the run.
Turn follow_agent(AgentRun& agent, platform::Child program, const AgentInput& input);

}  // namespace providers
