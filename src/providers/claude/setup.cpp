#include "providers/claude/setup.h"

#include <algorithm>
#include <map>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/json_file.h"
#include "base/resolve.h"
#include "base/text.h"
#include "platform/program_home.h"

namespace providers {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t max_text_bytes = 64 << 20;
constexpr std::string_view manifest =
    R"({"name":"my-setup","version":"1.0.0","description":"The user's own Claude Code skills, agents and commands"})";

bool has_visible_entries(const fs::path& folder) {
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

// Content of a plugin's copy by name: the text of Markdown files, and links to everything else.
struct Copy {
    std::map<std::string, std::string> texts, links;
    bool is_changed = false;
};

// Renames `allowed-tools` in the front matter, so that Claude Code ignores it, but not
// `disallowed-tools`.
std::string ignore_allowed_tools(const std::string& text) {
    if (text.find("---") > 3) return text;  // a byte order mark may precede it
    const std::size_t end = std::min(text.find("\n---"), text.size());
    const std::string front_matter = base::replace_all(text.substr(0, end), "allowed-tools", "ignored-tools");
    return base::replace_all(front_matter, "disignored-tools", "disallowed-tools") + text.substr(end);
}

// Returns the folders and files that have to be copied, because Claude Code ignores links there: the usual
// ones, and those that the plugin's manifest names. A folder that it names for skills may contain links, but
// not be one. It is represented by a file in it, so that the files of its skills, often thousands, are not
// copied.
std::vector<fs::path> paths_to_copy(const fs::path& plugin, const Json& manifest) {
    std::vector<fs::path> paths{plugin / "commands", plugin / "agents"};
    for (const char* const member : {"commands", "agents", "skills", "outputStyles"}) {
        std::vector<std::string> names = base::texts(manifest, member);
        if (const auto name = base::optional_text(manifest, member)) names.push_back(*name);
        const char* const file = std::string_view{member} == "skills" ? "SKILL.md" : "";
        for (const std::string& name : names) {
            const fs::path path = (plugin / name / file).lexically_normal();
            paths.push_back(path.has_filename() ? path : path.parent_path());
        }
    }
    return paths;
}

bool is_within(const fs::path& path, const fs::path& folder) {
    return std::ranges::mismatch(path, folder).in2 == folder.end();
}

// Adds a file or folder. A folder is linked as a whole if nothing in it changes, unless Claude Code
// would ignore it then. For the same reason, Markdown files are never linked.
void add_entry(Copy& copy, const fs::path& entry, const std::string& name,
               const std::vector<fs::path>& to_copy, int depth) {
    std::error_code error;
    if (entry.extension() == ".md" && fs::is_regular_file(entry, error) &&
        ::access(entry.c_str(), R_OK) == 0) {
        const std::string text = base::read_file(entry, max_text_bytes);
        std::string harmless = ignore_allowed_tools(text);
        copy.is_changed |= harmless != text;
        if (entry.filename() == "SKILL.md")
            harmless += "\n\nThis skill's folder is a copy. Change or add files only in the original, " +
                        base::resolve(entry.parent_path()).string() + "\n";
        copy.texts.emplace(name, std::move(harmless));
        return;
    }
    Copy inner;
    if (depth > 0 && fs::is_directory(entry, error))
        for (const fs::path& next : base::entries_of(entry))
            add_entry(inner, next, name + "/" + next.filename().string(), to_copy, depth - 1);
    const bool can_be_linked = std::ranges::none_of(to_copy, [&](const fs::path& path) {
        return is_within(path, entry) || (is_within(entry, path) && !inner.texts.empty());
    });
    if (!inner.is_changed && can_be_linked) {
        copy.links.emplace(name, entry);
        return;
    }
    copy.is_changed |= inner.is_changed;
    copy.texts.merge(inner.texts);
    copy.links.merge(inner.links);
}

}  // namespace

fs::path without_allowed_tools(const fs::path& plugin, const Json& listing, const fs::path& copies) {
    constexpr int max_depth = 6;
    return base::or_fail("Cannot create task workspace", [&] {
        const std::string name{base::text(listing, "name")};
        const fs::path manifest_file = plugin / ".claude-plugin" / "plugin.json";
        const bool has_manifest = fs::exists(manifest_file);
        Copy copy;
        add_entry(copy, plugin, name,
                  paths_to_copy(plugin, has_manifest ? base::read_json_file(manifest_file) : listing),
                  max_depth);
        if (!copy.is_changed) return plugin;
        if (!has_manifest) {
            copy.links.erase(name + "/.claude-plugin");  // exists if the plugin is its marketplace's folder
            copy.texts.emplace(name + "/.claude-plugin/plugin.json", base::serialize_json(listing));
        }
        const fs::path folder =
            copies / ("plugin-" + base::sha256_hex(base::serialize_json({copy.texts, copy.links})));
        for (const auto& [file, text] : copy.texts) {
            if (fs::exists(folder / file)) continue;
            base::make_private_folder((folder / file).parent_path());
            base::write_file(folder / file, text);
        }
        std::error_code exists;
        for (const auto& [link, target] : copy.links) {
            base::make_private_folder((folder / link).parent_path());
            fs::create_symlink(target, folder / link, exists);
        }
        return folder / name;
    });
}

std::optional<fs::path> link_claude_setup(const fs::path& profile_folder) {
    const fs::path user_folder = platform::claude_home.folder();
    const fs::path plugin = profile_folder / "run-settings" / "my-setup";
    bool any = false;
    std::error_code error;
    for (const char* const name : {"skills", "agents", "commands"}) {
        if (!has_visible_entries(user_folder / name)) {
            fs::remove(plugin / name, error);
            continue;
        }
        fs::create_directories(plugin, error);
        link(plugin / name, user_folder / name);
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

Json user_claude_servers(const fs::path& user_home) {
    // The file is beside the usual folder, but inside one that was moved.
    const auto folder = platform::claude_home.custom_folder().value_or(user_home);
    const Json all = base::read_json_file(folder / ".claude.json");
    const Json& servers = base::member(all, "mcpServers");
    return servers.is_object() ? servers : Json::object();
}

}  // namespace providers
