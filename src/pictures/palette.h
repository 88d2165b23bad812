#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace pictures {

// Returns up to four main colors of a picture as "#rrggbb", most frequent first. Empty if it can't be read.
std::vector<std::string> picture_palette(const std::filesystem::path& path);

}  // namespace pictures
