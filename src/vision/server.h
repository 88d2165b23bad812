#pragma once

#include <filesystem>
#include <string_view>

#include "base/json.h"

// Tool server with which agents read boards and request additions. It has no access to the workspace, only to
// the run's folder, with the boards as they were at the start and the agent's requests.
namespace vision {

// Returns the complete result of a tool call.
Json run_vision_tool_call(const std::filesystem::path& folder, std::string_view tool, const Json& arguments);

void serve(const std::filesystem::path& folder);

}  // namespace vision
