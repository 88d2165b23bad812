#pragma once

#include <string>
#include <vector>

#include "providers/agent_events.h"
#include "providers/agent_input.h"

// What the table of agent programs (agent_programs.cpp) takes from Claude Code's own files.
namespace providers {

void add_claude_arguments(platform::Program& start, const AgentRun& agent, const AgentInput& input);
AgentEvent read_claude_event(const Json& event, const Json& plan);

// For runs without the user's own plugins, which would cost tokens in every step: what there is, and how to
// ask for it.
std::string claude_setup_note(const AgentRun& agent);

}  // namespace providers
