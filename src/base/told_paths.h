#pragma once

#include <filesystem>

namespace base {

// Pages know files by text, but the names of some are none, such as those from old archives: what is invalid
// in them reaches a page as U+FFFD. This finds the file or folder that a page means, with all links resolved.
// Fails when it is not there, and when several would be told alike.
std::filesystem::path find_told(const std::filesystem::path& told);

}  // namespace base
