#pragma once

#include <optional>
#include <string>

#include "providers/agent_events.h"
#include "providers/agent_input.h"
#include "providers/agent_programs.h"

// What the row of Gemini CLI (program.cpp) takes from the files beside it.
namespace providers {

AgentProgram gemini_program();

// Gemini CLI reads its tools, rules and sign-in from a home, so every run gets one of its own.
void add_gemini_arguments(platform::Program& start, const AgentRun& agent, const AgentInput& input);
AgentEvent read_gemini_event(const Json& event, const Json& plan);

// Whether there is a sign-in or a key, whose it is, and whether Google still takes it.
Json discover_gemini(const std::filesystem::path& profile_folder, const Json& account,
                     const std::optional<std::string>& key);

}  // namespace providers
