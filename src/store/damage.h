#pragma once

#include <filesystem>

namespace store {

// What the person reads when the file itself is damaged: to try again, or to make room on the disk, helps
// nobody.
inline constexpr const char* damage_found = "The workspace is damaged; a restart mends it";

// Whoever fails says so in words of their own, which know nothing of the reason. So each thread notes where
// it came upon damage: this tells, once, whether it was in `file`.
bool came_upon_damage(const std::filesystem::path& file);

// A start has no time to check everything. Where this lies beside the workspace it takes that time, since the
// usual check passes by damaged indexes, with which nothing can be saved.
std::filesystem::path note_of_damage(const std::filesystem::path& file);
void note_damage(const std::filesystem::path& file) noexcept;

}  // namespace store
