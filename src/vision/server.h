#pragma once

#include <filesystem>
#include <string_view>

#include "base/json.h"

// The tools with which agents look at boards and say what they want added. They know nothing but the run's
// folder: the boards as they were when it began, and what the agent has asked for since.
namespace vision {

// What a tool answers, whole.
Json run_vision_tool_call(const std::filesystem::path& folder, std::string_view tool, const Json& arguments);

void serve(const std::filesystem::path& folder);

}  // namespace vision
