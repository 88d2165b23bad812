#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "pictures/picture.h"

namespace pictures {

// The picture (JPEG, PNG, WebP, GIF; HEIC and AVIF where the system reads them) as an upright JPEG of at most
// so many pixels on its longer side; nothing when it cannot be read.
std::optional<std::string> convert_to_jpeg(const std::filesystem::path& path, int longest_side = 2000);

// The same in several sizes, for which the picture is read once.
std::optional<std::vector<std::string>> convert_to_jpegs(const std::filesystem::path& path,
                                                         const std::vector<int>& longest_sides);

// How large it is when it stands upright. Its pixels are not read.
std::optional<Size> picture_size(const std::filesystem::path& path);

}  // namespace pictures
