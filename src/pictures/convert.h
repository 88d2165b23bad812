#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "pictures/picture.h"

namespace pictures {

// Converts a picture (JPEG, PNG, WebP or GIF; HEIC and AVIF if the system can read them) to an upright JPEG.
// Its longer side has at most `longest_side` pixels. nullopt if the picture can't be read.
std::optional<std::string> convert_to_jpeg(const std::filesystem::path& path, int longest_side = 2000);

// Like convert_to_jpeg(), but in several sizes. The picture is read once.
std::optional<std::vector<std::string>> convert_to_jpegs(const std::filesystem::path& path,
                                                         const std::vector<int>& longest_sides);

// Returns the size of the upright picture without decoding its pixels.
std::optional<Size> picture_size(const std::filesystem::path& path);

}  // namespace pictures
