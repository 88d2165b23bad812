#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

// What the members are told to do. Each text is the whole message that the agent gets.
namespace teams {

// `plugins` names those of the user's own agent program.
std::string plan_brief(const Json& snapshot, std::string_view plugins);
std::string plan_again_brief(const Json& snapshot, std::string_view plugins, std::string_view reason);
std::string alone_brief(const Json& snapshot);
std::string review_brief(const Json& run, bool files_changed);

// For the worker of that place, who has this many groups of tools.
std::string worker_brief(const Json& run, std::size_t worker, std::size_t tool_groups);

// How the lead gets to know a worker: {agentId, name, role, about, can, runsOn}.
Json describe_worker(const Json& worker);

}  // namespace teams
