#pragma once

#include <filesystem>

namespace agent_tools {

// The tool server through which an agent reaches its colleagues, its plans and the shared tasks. It answers
// from the run's folder alone and changes nothing itself.
void serve(const std::filesystem::path& folder);

}  // namespace agent_tools
