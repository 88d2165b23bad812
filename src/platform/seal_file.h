#pragma once

#include <filesystem>

namespace platform {

// Seals a file, however large it is, and opens it again. What is written takes its place whole, or not at
// all; the source stays. Both fail as seal() does.
void seal_file(const std::filesystem::path& file, const std::filesystem::path& sealed);
void open_sealed_file(const std::filesystem::path& sealed, const std::filesystem::path& file);

}  // namespace platform
