#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"

namespace providers {

// Plugins that the user has installed and enabled in Claude Code.
struct ClaudePlugins {
    Json settings;  // enables these plugins and disables hooks
    std::vector<std::string> names;
    // Folders to name when the program starts: copies, and plugins with a manifest. Several plugins without
    // one may share a folder, and each would load the others, too. The program loads these from its own
    // cache.
    std::vector<std::filesystem::path> folders;
};

// Returns only the `chosen` plugins; nullopt stands for all. For an agent that has to ask before it acts,
// `copies` is a folder for copies of those that allow tools, and the settings disable their originals and all
// others that the user has enabled. Never fails without `copies`.
ClaudePlugins read_claude_plugins(const std::optional<std::vector<std::string>>& chosen = std::nullopt,
                                  const std::filesystem::path& copies = {});

}  // namespace providers
