#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace pictures {

// A small JPEG of the picture, with a red veil over what the app of a network covers or cuts off at that
// placement ("story", "short", "reel", "tiktok", "grid").
std::string render_post_preview(const std::filesystem::path& path, std::string_view placement);

}  // namespace pictures
