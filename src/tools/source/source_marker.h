#pragma once

#include <filesystem>
#include <string>

namespace source {

// Name of the file that tells which project a folder is a copy of.
inline constexpr const char* source_marker_name = ".tavrel-source";

// Returns the path of the original project, an empty one if the folder is not a copy.
std::string copied_from(const std::filesystem::path& folder);

}  // namespace source
