#pragma once

#include <string>
#include <vector>

namespace providers {

// The full names of the app's own tools on these servers, for an agent session's list of allowed tools.
std::vector<std::string> list_tool_names(const std::vector<std::string>& servers, bool read_only);

}  // namespace providers
