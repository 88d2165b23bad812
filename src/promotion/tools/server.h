#pragma once

#include <filesystem>
#include <string>

namespace media_tools {

// Serves the tools to the agent of one run. `task` is the id of its task.
void serve(const std::filesystem::path& workspace, const std::string& task);

}  // namespace media_tools
