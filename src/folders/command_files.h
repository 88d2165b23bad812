#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace folders {

// Returns the files below `folder` that a command started there refers to, such as the script in "python
// tools/clean.py %f". Includes files that don't exist yet. The paths are relative to the folder.
std::vector<std::filesystem::path> files_in_command(std::string_view command,
                                                    const std::filesystem::path& folder);

// Describes a file to a user who decides whether it may run: its path, the beginning of its text, and a hash
// of the content if that isn't shown completely.
std::string describe_program_file(const std::filesystem::path& file);

}  // namespace folders
