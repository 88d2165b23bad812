#pragma once

#include <filesystem>
#include <string>

#include "base/json.h"

namespace agent_tools {

// Records a schedule that the agent proposes, and returns the tool's answer. Fails with a message for the
// agent if the arguments are invalid.
std::string propose_schedule(const std::filesystem::path& folder, const Json& arguments);

// Whether the run may propose schedules. False if a schedule has started it.
bool may_propose_schedules(const std::filesystem::path& folder);

}  // namespace agent_tools
