#pragma once

#include <filesystem>

namespace base {

// Resolves all symlinks in the path, including dangling ones, which `weakly_canonical` treats as files.
std::filesystem::path resolve(const std::filesystem::path& path);

}  // namespace base
