#pragma once

#include <vector>

#include "base/json.h"

namespace vision {

// The tools with which agents look at boards and add to them (server.h), as they are told of them.
const Json& catalogue();
std::vector<const char*> tool_names();

}  // namespace vision
