#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "promotion/media_store.h"

namespace promotion {

// How the page shows a copy, as a JPEG. The small picture is made when somebody first looks for it, and kept;
// with it the record of a video gets its length (`seconds`).
std::string small_picture(const store::Profile& profile, const std::string& copy);
std::string large_picture(const store::Profile& profile, const std::string& copy);  // of a photo

std::filesystem::path small_picture_file(const std::filesystem::path& profile, std::string_view copy);

}  // namespace promotion
