#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace folders {

// The commands that the settings of a folder's repository have git start, one entry each: also when somebody
// only looks at what has changed, and also those of repositories inside it. Fails when they can't be read.
std::vector<std::string> programs_in_repository(const std::filesystem::path& folder,
                                                const std::filesystem::path& profile);

}  // namespace folders
