#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace pictures {

// The picture (JPEG, PNG, WebP, GIF) as an upright JPEG of at most so many pixels on its longer side; nothing
// when it cannot be read.
std::optional<std::string> convert_to_jpeg(const std::filesystem::path& path, int longest_side = 2000);

}  // namespace pictures
