#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace attachments {

// The one thing that the module for pictures does: convert_to_jpeg() of picture.h.
using ConvertPicture = std::optional<std::string> (*)(const std::filesystem::path& path, int longest_side);
inline constexpr const char* pictures_symbol = "tavrel_convert_picture";

}  // namespace attachments
