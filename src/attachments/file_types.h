#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace attachments {

// Returns the file's extension in lowercase without the dot; empty if there is none.
std::string extension_of(const std::filesystem::path& path);

// Returns the media type of a picture that agents and the front end can show, such as "image/png", according
// to its extension. Empty for other files.
std::string_view picture_type(const std::filesystem::path& path);
bool is_picture(const std::filesystem::path& path);
bool is_spreadsheet(std::string_view extension);

}  // namespace attachments
