#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"

namespace providers {

// The plugins that the user has installed and switched on in Claude Code.
struct ClaudePlugins {
    Json settings;  // switch on these plugins and no hooks
    std::vector<std::string> names;
    std::vector<std::filesystem::path> folders;  // one for each name
};

// Only the chosen ones, when there is a choice. Never fails.
ClaudePlugins read_claude_plugins(const std::optional<std::vector<std::string>>& chosen = std::nullopt);

}  // namespace providers
