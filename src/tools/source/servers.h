#pragma once

#include <filesystem>

#include "tools/source/project.h"

namespace source {

// Runs the tool server for the folders that the user has opened to agents.
void serve_projects(const SharedFolders& shared);

// Runs the tool server for the one folder in which a run or a team works. `original` is the user's folder if
// this one is a copy. `claude_home` is their folder of Claude Code if they have moved it.
void serve_work_folder(const std::filesystem::path& folder, const std::filesystem::path& original,
                       const std::filesystem::path& claude_home);

}  // namespace source
