#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

// Prompts for the members of a team. Each is the whole message that the agent receives.
namespace teams {

// `plugins`: names of the plugins in the user's own agent program.
std::string planning_prompt(const Json& snapshot, std::string_view plugins);
std::string replanning_prompt(const Json& snapshot, std::string_view plugins, std::string_view reason);
std::string solo_prompt(const Json& snapshot);
std::string review_prompt(const Json& run, bool files_changed);

// `worker` is the worker's index, `tool_groups` the number of its tool groups.
std::string worker_prompt(const Json& run, std::size_t worker, std::size_t tool_groups);

// Returns how a worker is described to the lead: {agentId, name, role, about, can, runsOn}.
Json describe_worker(const Json& worker);

}  // namespace teams
