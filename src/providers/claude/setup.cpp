#include "providers/claude/setup.h"

#include <algorithm>

#include "base/failure.h"
#include "base/files.h"
#include "base/json_file.h"
#include "platform/program_home.h"

namespace providers {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view manifest =
    R"({"name":"my-setup","version":"1.0.0","description":"The user's own Claude Code skills, agents and commands"})";

bool is_filled(const fs::path& folder) {
    const auto entries = base::entries_of(folder);
    return std::any_of(entries.begin(), entries.end(),
                       [](const fs::path& entry) { return !entry.filename().native().starts_with('.'); });
}

void link(const fs::path& name, const fs::path& target) {
    std::error_code error;
    if (fs::read_symlink(name, error) == target) return;
    fs::remove(name, error);  // removes only a link, never its target
    fs::create_directory_symlink(target, name, error);
}

}  // namespace

std::optional<fs::path> link_claude_setup(const fs::path& profile_folder) {
    const fs::path own = platform::claude_home.folder();
    const fs::path plugin = profile_folder / "run-settings" / "my-setup";
    bool any = false;
    std::error_code error;
    for (const char* const name : {"skills", "agents", "commands"}) {
        if (!is_filled(own / name)) {
            fs::remove(plugin / name, error);
            continue;
        }
        fs::create_directories(plugin, error);
        link(plugin / name, own / name);
        any = true;
    }
    if (!any) return std::nullopt;
    try {
        base::make_private_folder(plugin / ".claude-plugin");
        base::write_file(plugin / ".claude-plugin" / "plugin.json", manifest);
    } catch (const Failure&) {
        return std::nullopt;
    }
    return plugin;
}

Json own_claude_servers(const fs::path& persons_home) {
    // The file is beside the usual folder, but inside one that was moved.
    const auto place = platform::claude_home.moved().value_or(persons_home);
    const Json all = base::read_json_file(place / ".claude.json");
    const Json& servers = base::member(all, "mcpServers");
    return servers.is_object() ? servers : Json::object();
}

}  // namespace providers
