#pragma once

#include <filesystem>
#include <string_view>

#include "base/json.h"

namespace agents {

// The file that a run's agent sends to another one, resolved. It lies where the agent worked or among the
// files of its chat, and holds no credentials. Fails with the reason.
std::filesystem::path check_sent_file(const std::filesystem::path& profile, const Json& task,
                                      std::string_view path);

}  // namespace agents
