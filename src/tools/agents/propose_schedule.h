#pragma once

#include <filesystem>
#include <string>

#include "base/json.h"

namespace agent_tools {

// Notes what an agent would like to do regularly. Fails with what is wrong with it, for the agent.
std::string propose_schedule(const std::filesystem::path& folder, const Json& arguments);

// A run that a schedule has started proposes none.
bool may_propose_schedules(const std::filesystem::path& folder);

}  // namespace agent_tools
