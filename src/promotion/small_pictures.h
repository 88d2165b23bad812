#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "promotion/media_store.h"

namespace promotion {

// Return a copy as a JPEG for the page. The small picture is made on first use and cached. For a video, this
// also saves its length (`seconds`) in the record.
std::string small_picture(const store::Profile& profile, const std::string& copy);
std::string large_picture(const store::Profile& profile, const std::string& copy);  // photos only

std::filesystem::path small_picture_file(const std::filesystem::path& profile, std::string_view copy);

}  // namespace promotion
