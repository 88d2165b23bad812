#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace pictures {

// The one thing that the module for pictures does: convert_to_jpeg() of pictures/convert.h.
using ConvertPicture = std::optional<std::string> (*)(const std::filesystem::path& path, int longest_side);
inline constexpr const char* module_symbol = "tavrel_convert_picture";

}  // namespace pictures
