#pragma once

#include <filesystem>
#include <string>

namespace source {

// The file that says which project a folder is a copy of.
inline constexpr const char* note_name = ".tavrel-source";

// That project; empty for a folder that is no copy.
std::string copied_from(const std::filesystem::path& folder);

}  // namespace source
