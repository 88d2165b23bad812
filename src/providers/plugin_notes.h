#pragma once

#include <string>
#include <string_view>
#include <vector>

// A run starts without the user's own plugins, which would cost tokens in every step. These paragraphs of its
// prompt tell the agent what there is and how to ask for it.
namespace providers {

std::string claude_plugins_note(const std::vector<std::string>& plugins);  // empty without plugins
std::string codex_setup_note(const std::vector<std::string>& plugins, bool needs_approval);

// For a run that may not load any; the user would have to choose the named mode.
std::string no_plugins_note(std::string_view plugins, std::string_view mode);

std::string shown_names(const std::vector<std::string>& plugins);  // without their marketplaces

}  // namespace providers
