#pragma once

#include <filesystem>

namespace base {

// Finds the file or folder that a path from the front end refers to, with all symlinks resolved. Names that
// are not valid UTF-8, such as those from old archives, reach the front end with U+FFFD in them. Fails if
// there is no such entry, or if several look the same there.
std::filesystem::path find_displayed_path(const std::filesystem::path& displayed);

}  // namespace base
