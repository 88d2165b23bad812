#pragma once

#include <vector>

#include "base/json.h"

namespace media_tools {

// What an agent is told of its tools, in their order.
const Json& catalogue();
std::vector<const char*> tool_names();

}  // namespace media_tools
