#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace folders {

// Returns the commands that git would start because of the settings of the folder's repository and those
// inside it, even just to list the changes. Fails if the settings can't be read.
std::vector<std::string> programs_in_repository(const std::filesystem::path& folder,
                                                const std::filesystem::path& profile);

}  // namespace folders
