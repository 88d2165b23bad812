#pragma once

#include <filesystem>
#include <optional>

#include "base/json.h"
#include "platform/folders.h"

namespace providers {

// Claude Code looks for the user's own skills, agents and commands in its usual folder only. Makes them a
// plugin for accounts that have a folder of their own; nothing when the user has none.
std::optional<std::filesystem::path> link_claude_setup(const std::filesystem::path& profile_folder);

// The tool servers that the user has added to Claude Code for all their folders, by name.
Json own_claude_servers(const std::filesystem::path& persons_home = platform::home_folder());

}  // namespace providers
