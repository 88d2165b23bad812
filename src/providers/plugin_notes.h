#pragma once

#include <string>
#include <string_view>
#include <vector>

// Prompt paragraphs that tell an agent which plugins the user has and how to ask for them. Runs start without
// these plugins, because they would cost tokens in every step.
namespace providers {

std::string claude_plugins_note(const std::vector<std::string>& plugins);  // empty without plugins
std::string codex_setup_note(const std::vector<std::string>& plugins, bool needs_approval);

// For a run that may not load plugins. `mode` is the one that the user would have to choose.
std::string no_plugins_note(std::string_view plugins, std::string_view mode);

std::string join_plugin_names(const std::vector<std::string>& plugins);  // without their marketplaces

}  // namespace providers
