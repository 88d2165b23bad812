#pragma once

#include <filesystem>

namespace agent_tools {

// Runs the tool server for an agent's colleagues, plans and shared tasks. It works only with the run's folder
// and never changes the workspace.
void serve(const std::filesystem::path& folder);

}  // namespace agent_tools
