#pragma once

#include <filesystem>

namespace base {

// Where the path leads, also through links to what isn't there yet, which `weakly_canonical` takes for files.
std::filesystem::path resolve(const std::filesystem::path& path);

}  // namespace base
