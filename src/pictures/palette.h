#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace pictures {

// The up to four main colours of a picture as "#rrggbb", the most frequent one first; none when it cannot be
// read.
std::vector<std::string> picture_palette(const std::filesystem::path& path);

}  // namespace pictures
