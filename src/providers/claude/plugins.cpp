#include "providers/claude/plugins.h"

#include <algorithm>

#include "base/failure.h"
#include "base/json_file.h"
#include "platform/program_home.h"
#include "providers/claude/claude.h"
#include "providers/claude/setup.h"
#include "providers/plugin_notes.h"

namespace providers {

namespace {

namespace fs = std::filesystem;

std::optional<fs::path> installed_folder(const Json& installs) {
    if (!installs.is_array()) return std::nullopt;
    for (const Json& install : installs) {
        const fs::path folder{base::text(install, "installPath")};
        std::error_code error;
        if (!folder.empty() && fs::symlink_status(folder, error).type() == fs::file_type::directory)
            return folder;
    }
    return std::nullopt;
}

// Returns the entry of `name@marketplace` in its marketplace, or only the name if there is none.
Json listing_of(const std::string& plugin) {
    const std::size_t at = plugin.find('@');
    const Json known =
        base::read_json_file(platform::claude_home.folder() / "plugins" / "known_marketplaces.json");
    const fs::path location{base::text(base::member(known, plugin.substr(at + 1)), "installLocation")};
    Json catalog = base::read_json_file(location / ".claude-plugin" / "marketplace.json");
    if (catalog.is_null())
        catalog = base::read_json_file(location);  // a single file if it comes from a web address
    for (const Json& listing : base::array(catalog, "plugins"))
        if (base::text_equals(listing, "name", plugin.substr(0, at))) return listing;
    return {{"name", plugin.substr(0, at)}};
}

}  // namespace

ClaudePlugins read_claude_plugins(const std::optional<std::vector<std::string>>& chosen,
                                  const fs::path& copies) {
    const fs::path home = platform::claude_home.folder();
    const Json settings = base::read_json_file(home / "settings.json");
    const Json installed = base::read_json_file(home / "plugins" / "installed_plugins.json");

    ClaudePlugins plugins{.settings = {{"enabledPlugins", Json::object()}, {"disableAllHooks", true}}};
    Json& enabled = plugins.settings["enabledPlugins"];
    const Json& enabled_by_user = base::member(settings, "enabledPlugins");
    if (!copies.empty() && enabled_by_user.is_object())
        for (const auto& [name, is_enabled] : enabled_by_user.items())
            enabled[name] = false;
    const Json& by_name = base::member(installed, "plugins");
    if (!by_name.is_object()) return plugins;
    for (const auto& [name, installs] : by_name.items()) {
        if (!base::flag(enabled_by_user, name)) continue;
        if (chosen && std::ranges::count(*chosen, name) == 0) continue;
        const auto installed_at = installed_folder(installs);
        if (!installed_at) continue;
        plugins.names.push_back(name);
        fs::path folder = *installed_at;
        std::error_code error;
        const bool has_manifest = fs::exists(folder / ".claude-plugin" / "plugin.json", error);
        if (!copies.empty()) {
            // Marketplaces can be large, so only plugins without a manifest are looked up.
            const Json listing =
                has_manifest ? Json{{"name", name.substr(0, name.find('@'))}} : listing_of(name);
            folder = without_allowed_tools(folder, listing, copies);
        }
        const bool is_copy = folder != *installed_at;
        enabled[name] = !is_copy;  // otherwise Claude Code would load the original if it rejects the copy
        if (is_copy || has_manifest) plugins.folders.push_back(std::move(folder));
    }
    return plugins;
}

std::string claude_setup_note(const AgentRun& agent) {
    const std::vector<std::string> plugins = read_claude_plugins().names;
    if (plugins.empty()) return {};
    if (may_leave_its_folder(agent.rights)) return claude_plugins_note(plugins);
    return no_plugins_note("the user's Claude Code plugins (" + join_plugin_names(plugins) + ")", "Ask mode");
}

Json choose_claude_plugins(const std::vector<std::string>& names) {
    Json plugins = Json::array();
    for (const std::string& plugin : read_claude_plugins().names) {
        if (std::ranges::count(names, plugin) > 0 ||
            std::ranges::count(names, plugin.substr(0, plugin.find('@'))) > 0)
            plugins.push_back(plugin);
    }
    if (plugins.empty()) throw Failure{"That plugin is not installed and enabled in Claude Code"};
    return plugins;
}

}  // namespace providers
