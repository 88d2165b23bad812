#pragma once

#include <vector>

#include "base/json.h"

namespace vision {

// Descriptions of the tools with which agents read boards and add to them (server.h).
const Json& catalogue();
std::vector<const char*> tool_names();

}  // namespace vision
