#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace pictures {

// Returns a small JPEG of the picture. Areas that a network's app covers or cuts off at that placement
// ("story", "short", "reel", "tiktok", "grid") are tinted red.
std::string render_post_preview(const std::filesystem::path& path, std::string_view placement);

}  // namespace pictures
