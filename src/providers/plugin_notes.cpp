#include "providers/plugin_notes.h"

#include <fmt/format.h>

#include "base/text.h"

namespace providers {

std::string shown_names(const std::vector<std::string>& plugins) {
    std::vector<std::string> names;
    for (const std::string& plugin : plugins)
        names.push_back(plugin.substr(0, plugin.find('@')));
    return base::join(names, ", ");
}

std::string claude_plugins_note(const std::vector<std::string>& plugins) {
    if (plugins.empty()) return {};
    return fmt::format(
        "\nThe user's own Claude Code plugins are not loaded in this run, to save tokens: {}. If one of them "
        "is "
        "clearly needed for this task, do not ask for permission: right away, before doing any of the work, "
        "tell the user in one short sentence which plugin you are loading for this task and why, and put "
        "[[tavrel:plugin <name>]] on the last line. Tavrel then runs the task again with that plugin, and it "
        "is "
        "off again after this task.",
        shown_names(plugins));
}

std::string codex_setup_note(const std::vector<std::string>& plugins, bool needs_approval) {
    const std::string names = shown_names(plugins);
    return fmt::format(
        "\nThe user's own Codex setup{} is not loaded, to save tokens. If this task clearly needs one of "
        "them (a "
        "spreadsheet, a PDF, a presentation, a connector), right away, before doing any of the work, say in "
        "one "
        "short sentence which one you are loading for this task and why, and put [[tavrel:plugin <name>]] on "
        "the last line (several: names separated by commas). Tavrel runs the task again with only that "
        "one{}, "
        "and it is off again after this task.",
        names.empty() ? "" : " (plugins and connectors: " + names + ")",
        needs_approval ? " once the user approves" : "");
}

std::string no_plugins_note(std::string_view plugins, std::string_view mode) {
    return fmt::format(
        "\nYour mode does not allow loading {}. If one of them would clearly help with this task, say so in "
        "one short sentence (which one and why) and add that the user can switch you to {} in your settings "
        "for "
        "this task. Never put a marker for it and do the task as well as you can without it.",
        plugins, mode);
}

}  // namespace providers
