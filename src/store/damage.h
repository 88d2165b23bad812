#pragma once

#include <filesystem>

namespace store {

// Error message for a damaged workspace file. Retrying or freeing disk space would not help.
inline constexpr const char* damage_failure = "The workspace is damaged; a restart mends it";

// Returns, once, whether the current thread found damage in `file`. For callers whose own error message
// doesn't tell the reason.
bool has_detected_damage(const std::filesystem::path& file);

// Path of a marker file beside the workspace that requests a full integrity check at the next start. The
// usual quick check misses damaged indexes, which make every save fail.
std::filesystem::path damage_marker(const std::filesystem::path& file);
void mark_damaged(const std::filesystem::path& file) noexcept;

}  // namespace store
