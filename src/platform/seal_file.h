#pragma once

#include <filesystem>

namespace platform {

// Seal a file of any size, and open it again. The result appears only when it is complete; the source stays.
// Both fail like seal().
void seal_file(const std::filesystem::path& file, const std::filesystem::path& sealed);
void open_sealed_file(const std::filesystem::path& sealed, const std::filesystem::path& file);

}  // namespace platform
