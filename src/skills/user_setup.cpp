#include "skills/user_setup.h"

#include <algorithm>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/json_file.h"
#include "base/open_files.h"
#include "base/parallel.h"
#include "base/text.h"
#include "platform/program_home.h"
#include "providers/claude/plugins.h"
#include "providers/claude/setup.h"
#include "providers/codex/setup.h"

namespace skills {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t max_plugins = 200;
constexpr std::size_t max_user_skills = 200;
constexpr std::size_t max_plugin_skills = 80;
constexpr std::size_t max_skill_bytes = 65'536;
constexpr std::size_t max_name_length = 80;
constexpr std::size_t max_description_length = 260;
constexpr std::size_t max_version_length = 40;

fs::path user_home() {
    return platform::environment("USERPROFILE").value_or(platform::home_folder());
}

std::string clip(std::string_view text, std::size_t max_length) {
    text = base::trim(text);
    while (text.starts_with('"'))
        text.remove_prefix(1);
    while (text.ends_with('"'))
        text.remove_suffix(1);
    return base::shorten(text, max_length);
}

// Returns the first 64 KiB of the file, an empty text if it can't be read.
std::string read_first_bytes(const fs::path& path) {
    const base::Descriptor file{::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC)};
    struct stat status {};
    if (!file || ::fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode)) return {};
    try {
        return base::read_open_file(file.get(), max_skill_bytes);
    } catch (const std::exception&) {
        return {};
    }
}

// Returns the metadata between the "---" lines at the top of a SKILL.md. Lenient, because only
// review_package() has to refuse invalid skills.
std::optional<std::string> front_matter(std::string_view text) {
    constexpr std::string_view byte_order_mark = "\xEF\xBB\xBF";
    constexpr std::string_view end_marker = "\n---";
    const std::size_t end = text.find(end_marker);
    if (end == text.npos || !base::is_utf8(text.substr(0, end + end_marker.size()))) return std::nullopt;
    if (text.starts_with(byte_order_mark)) text.remove_prefix(byte_order_mark.size());
    if (!text.starts_with("---")) return std::nullopt;
    text.remove_prefix(3);
    const std::size_t close = text.find(end_marker);
    if (close == text.npos) return std::nullopt;
    return std::string{text.substr(0, close)};
}

std::string find_field(const std::vector<std::string_view>& lines, std::string_view key) {
    const auto line = std::ranges::find_if(lines, [&](std::string_view one) { return one.starts_with(key); });
    if (line == lines.end()) return {};
    const std::string_view value = base::trim(line->substr(key.size()));
    if (!value.empty() && value.front() != '>' && value.front() != '|') return std::string{value};
    std::vector<std::string> pieces;
    for (auto next = line + 1; next != lines.end(); ++next) {
        if (!next->empty() && next->front() != ' ' && next->front() != '\t') break;
        pieces.emplace_back(base::trim(*next));
    }
    return std::string{base::trim(base::join(pieces, " "))};
}

// Returns null if the folder contains no skill.
Json describe_skill(const fs::path& folder) {
    const auto matter = front_matter(read_first_bytes(folder / "SKILL.md"));
    if (!matter) return nullptr;
    const std::vector<std::string_view> lines = base::lines(*matter);
    std::string name = find_field(lines, "name:");
    if (name.empty()) name = base::valid_utf8(folder.filename().string());
    std::error_code error;
    // Installers store a skill in one folder and link it from others.
    const fs::path real = fs::canonical(folder, error);
    return {{"name", clip(name, max_name_length)},
            {"description", clip(find_field(lines, "description:"), max_description_length)},
            {"folder", base::valid_utf8((error ? folder : real).string())}};
}

Json describe_skills(const std::vector<fs::path>& folders, std::size_t max_count) {
    std::vector<Json> skills;
    for (const fs::path& folder : folders) {
        if (skills.size() == max_count) break;
        if (Json skill = describe_skill(folder); !skill.is_null()) skills.push_back(std::move(skill));
    }
    std::ranges::stable_sort(skills, {}, [](const Json& skill) { return base::text(skill, "name"); });
    return skills;
}

Json list_skills(const fs::path& folder, std::size_t max_count) {
    return describe_skills(base::entries_of(folder), max_count);
}

struct InstalledPlugin {
    fs::path folder;
    Json declared_skills;  // skills of this plugin, if several share the folder
};

std::optional<InstalledPlugin> find_installed(const Json& records) {
    if (!records.is_array()) return std::nullopt;
    for (const Json& record : records) {
        const fs::path folder{base::text(record, "installPath")};
        std::error_code error;
        if (!folder.empty() && fs::is_directory(folder, error))
            return InstalledPlugin{folder, base::member(base::member(record, "entryDeclarations"), "skills")};
    }
    return std::nullopt;
}

Json plugin_skills(const InstalledPlugin& plugin) {
    if (!plugin.declared_skills.is_array()) return list_skills(plugin.folder / "skills", max_plugin_skills);
    std::vector<fs::path> folders;
    for (const Json& skill : plugin.declared_skills) {
        if (!skill.is_string()) continue;
        const fs::path folder = (plugin.folder / skill.get_ref<const std::string&>()).lexically_normal();
        if (base::is_inside(folder, plugin.folder)) folders.push_back(folder);
    }
    return describe_skills(folders, max_plugin_skills);
}

bool has_server(const fs::path& folder, const Json& manifest) {
    std::error_code error;
    const Json& servers = base::member(manifest, "mcpServers");
    return fs::is_regular_file(folder / ".mcp.json", error) || servers.is_object() || servers.is_string();
}

Json describe_plugin(const std::string& id, const Json& records, const Json& enabled) {
    const auto plugin = find_installed(records);
    if (!plugin) return nullptr;
    const Json manifest = base::read_json_file(plugin->folder / ".claude-plugin" / "plugin.json");
    const std::size_t at = id.find('@');
    const auto version = base::optional_text(manifest, "version");
    return {{"id", id},
            {"name", id.substr(0, at)},
            {"marketplace", at == id.npos ? "" : id.substr(at + 1)},
            {"version", version ? Json(clip(*version, max_version_length)) : Json()},
            {"description", clip(base::text(manifest, "description"), max_description_length)},
            {"enabled", base::flag(enabled, id)},
            {"connector", has_server(plugin->folder, manifest)},
            {"folder", base::valid_utf8(plugin->folder.string())},
            {"skills", plugin_skills(*plugin)}};
}

Json list_plugins(const fs::path& claude) {
    const Json settings = base::read_json_file(claude / "settings.json");
    const Json installed = base::read_json_file(claude / "plugins" / "installed_plugins.json");
    const Json& by_id = base::member(installed, "plugins");
    if (!by_id.is_object()) return Json::array();
    std::vector<std::pair<std::string, const Json*>> known;
    for (const auto& [id, records] : by_id.items()) {
        if (known.size() == max_plugins) break;
        known.emplace_back(id, &records);
    }
    std::vector<Json> plugins(known.size());
    base::in_parallel(known.size(), [&](std::size_t i) {
        plugins[i] =
            describe_plugin(known[i].first, *known[i].second, base::member(settings, "enabledPlugins"));
    });
    std::erase_if(plugins, [](const Json& plugin) { return plugin.is_null(); });
    std::ranges::stable_sort(plugins, {}, [](const Json& plugin) { return base::text(plugin, "name"); });
    return plugins;
}

Json list_connectors(const fs::path& codex) {
    Json names = Json::array();
    for (const auto& [name, server] : providers::read_codex_setup(codex).servers)
        names.push_back(name);
    return names;
}

Json list_user_skills(const fs::path& folder) {
    return list_skills(folder / "skills", max_user_skills);
}

}  // namespace

Json list_user_setup() {
    const fs::path home = user_home();
    const fs::path claude = platform::claude_home.folder(home);
    const fs::path codex = platform::codex_home.folder(home);
    const fs::path shared = home / ".agents";
    return {
        {"claude",
         {{"folder", base::valid_utf8(claude.string())},
          {"plugins", list_plugins(claude)},
          {"skills", list_user_skills(claude)}}},
        {"codex",
         {{"folder", base::valid_utf8(codex.string())},
          {"connectors", list_connectors(codex)},
          {"skills", list_user_skills(codex)}}},
        {"agents", {{"folder", base::valid_utf8(shared.string())}, {"skills", list_user_skills(shared)}}}};
}

Json user_tool_servers() {
    const fs::path home = user_home();
    Json servers = Json::array();
    const auto add = [&](const char* from, const std::string& name, const Json& server) {
        if (base::text(server, "command").empty()) return;  // a remote server
        servers.push_back({{"name", name},
                           {"from", from},
                           {"command", server["command"]},
                           {"args", base::array(server, "args")},
                           {"env", base::member(server, "env")}});
    };
    const Json claude = providers::user_claude_servers(home);
    for (const auto& [name, server] : claude.items())
        add("claude-code", name, server);
    for (const auto& [name, server] : providers::read_codex_setup(platform::codex_home.folder(home)).servers)
        add("codex", name, server);
    return servers;
}

Json enabled_claude_plugins() {
    return providers::read_claude_plugins().names;
}

}  // namespace skills
