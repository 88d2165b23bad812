#pragma once

#include <filesystem>
#include <string_view>

#include "base/json.h"

namespace agents {

// Returns the resolved path of a file that a run's agent sends to another one. Fails with the reason unless
// the file is in the agent's work folder or among those of its chat, and contains no credentials.
std::filesystem::path check_sent_file(const std::filesystem::path& profile, const Json& task,
                                      std::string_view path);

}  // namespace agents
