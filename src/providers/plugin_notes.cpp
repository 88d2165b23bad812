#include "providers/plugin_notes.h"

#include <fmt/format.h>

#include "base/text.h"
#include "providers_texts.h"

namespace providers {

std::string join_plugin_names(const std::vector<std::string>& plugins) {
    std::vector<std::string> names;
    for (const std::string& plugin : plugins)
        names.push_back(plugin.substr(0, plugin.find('@')));
    return base::join(names, ", ");
}

std::string claude_plugins_note(const std::vector<std::string>& plugins) {
    if (plugins.empty()) return {};
    return fmt::format(fmt::runtime(texts::claude_plugins), join_plugin_names(plugins));
}

std::string codex_setup_note(const std::vector<std::string>& plugins, bool needs_approval) {
    const std::string names = join_plugin_names(plugins);
    return fmt::format(fmt::runtime(texts::codex_setup),
                       names.empty() ? "" : " (plugins and connectors: " + names + ")",
                       needs_approval ? " once the user approves" : "");
}

std::string no_plugins_note(std::string_view plugins, std::string_view mode) {
    return fmt::format(fmt::runtime(texts::no_plugins), plugins, mode);
}

}  // namespace providers
