#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace attachments {

// What stands after the last dot of the file's name, in lower case; empty when there is none.
std::string extension_of(const std::filesystem::path& path);

// Of a picture that agents and the page can be shown, such as "image/png", by its name; empty for other
// files.
std::string_view picture_type(const std::filesystem::path& path);
bool is_picture(const std::filesystem::path& path);
bool is_spreadsheet(std::string_view extension);

}  // namespace attachments
