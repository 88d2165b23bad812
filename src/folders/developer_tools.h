#pragma once

#include <cstdint>
#include <filesystem>
#include <string_view>

#include "base/json.h"
#include "store/profile.h"

namespace folders {

// Carries out an action of a project's page on its folder: returns the state of its repository ("git"), or
// opens it in the user's editor ("vscode"), terminal ("terminal") or file manager ("explorer").
Json use_developer_tool(const store::Profile& profile, std::string_view action, std::string_view folder);

// Returns the author of each file's latest commit since `time`, by its path in the folder.
Json commit_authors_since(const std::filesystem::path& profile, const std::filesystem::path& folder,
                          std::int64_t time);

}  // namespace folders
