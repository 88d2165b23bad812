#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace folders {

// The files below a folder that a command started there names, such as the script in "python tools/clean.py
// %f", also one that could still be made. Their paths are below the folder.
std::vector<std::filesystem::path> files_in_command(std::string_view command,
                                                    const std::filesystem::path& folder);

// What such a file is and what stands in it, for a person who decides whether it may run: the beginning of a
// text, and a mark that differs for any other content.
std::string file_as_command(const std::filesystem::path& file);

}  // namespace folders
