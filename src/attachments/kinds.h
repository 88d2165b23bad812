#pragma once

#include <filesystem>
#include <string>

namespace attachments {

// What stands after the last dot of the file's name, in lower case; empty when there is none.
std::string extension_of(const std::filesystem::path& path);

// By its name: the kinds that agents and the page can be shown.
bool is_picture(const std::filesystem::path& path);

}  // namespace attachments
