#pragma once

#include <filesystem>
#include <optional>

#include "base/json.h"
#include "platform/folders.h"

namespace providers {

// Makes a plugin of the user's own skills, agents and commands, for accounts that have their own folder:
// Claude Code looks for them only in its usual one. Returns nullopt if the user has none.
std::optional<std::filesystem::path> link_claude_setup(const std::filesystem::path& profile_folder);

// Returns the plugin if its skills and commands allow no tools, otherwise a copy in `copies` without these
// permissions: Claude Code would let an agent use the tools without asking. The copy's path changes only
// with the plugin, since an agent may run a script from it again in a later message. `listing` is the
// plugin's entry in its marketplace, at least its name. If the plugin has no manifest, the copy gets the
// entry as one, because the folders of some plugins are only named there.
std::filesystem::path without_allowed_tools(const std::filesystem::path& plugin, const Json& listing,
                                            const std::filesystem::path& copies);

// Returns the tool servers that the user has added to Claude Code for all folders, by name.
Json user_claude_servers(const std::filesystem::path& user_home = platform::home_folder());

}  // namespace providers
