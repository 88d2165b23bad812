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
    // Those that can be named at its start. Several plugins may share one folder without a manifest: those
    // come from the program's own cache, or each would bring the others along.
    std::vector<std::filesystem::path> folders;
};

// Only the chosen ones, when there is a choice. Never fails.
ClaudePlugins read_claude_plugins(const std::optional<std::vector<std::string>>& chosen = std::nullopt);

}  // namespace providers
