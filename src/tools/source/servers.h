#pragma once

#include <filesystem>

#include "tools/source/project.h"

namespace source {

// The tool server for the folders that the user opened to agents.
void serve_projects(const OpenedFolders& opened);

// The tool server for the one folder that a run or a team works in; `original` is the person's, where that is
// a copy, and `claude_home` theirs, where they have moved it.
void serve_work_folder(const std::filesystem::path& folder, const std::filesystem::path& original,
                       const std::filesystem::path& claude_home);

}  // namespace source
