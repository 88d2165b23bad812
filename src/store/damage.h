#pragma once

#include <filesystem>

namespace store {

// What the person reads when the file itself is damaged: to try again, or to make room on the disk, helps
// nobody.
inline constexpr const char* damage_found = "The workspace is damaged; a restart mends it";

// Whoever fails says so in words of their own, which know nothing of the reason. So each thread notes where
// it came upon damage: this tells, once, whether it was in `file`.
bool came_upon_damage(const std::filesystem::path& file);

}  // namespace store
