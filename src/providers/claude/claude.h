#pragma once

#include <string>
#include <vector>

#include "providers/agent_events.h"
#include "providers/agent_input.h"
#include "providers/agent_programs.h"

// What the row of Claude Code (program.cpp) takes from the files beside it.
namespace providers {

AgentProgram claude_program();

void add_claude_arguments(platform::Program& start, const AgentRun& agent, const AgentInput& input);
AgentEvent read_claude_event(const Json& event, const Json& plan);

// For runs without the user's own plugins, which would cost tokens in every step: what there is, and how to
// ask for it.
std::string claude_setup_note(const AgentRun& agent);
Json choose_claude_plugins(const std::vector<std::string>& names);

}  // namespace providers
