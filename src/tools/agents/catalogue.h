#pragma once

#include <vector>

#include "base/json.h"

namespace agent_tools {

// Returns the descriptors of the agent tools, in the order in which agents see them.
const Json& catalogue();
std::vector<const char*> tool_names();

}  // namespace agent_tools
