#pragma once

#include <vector>

#include "base/json.h"

namespace media_tools {

// Returns the tools' descriptions for agents.
const Json& catalogue();
std::vector<const char*> tool_names();

}  // namespace media_tools
