#pragma once

#include <filesystem>
#include <optional>

namespace providers {

// Claude Code looks for the user's own skills, agents and commands in its usual folder only. Makes them a
// plugin for accounts that have a folder of their own; nothing when the user has none.
std::optional<std::filesystem::path> link_claude_setup(const std::filesystem::path& profile_folder);

}  // namespace providers
