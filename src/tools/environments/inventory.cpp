#include "tools/environments/inventory.h"

#include <algorithm>
#include <filesystem>

#include "accounts/methods.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"

namespace environments {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t max_entries = 500;
constexpr std::size_t max_items = 200;
constexpr std::size_t max_bytes = 65'536;

constexpr const char* needs_setup =
    "Package/configuration present. Compatibility review does not start tools, hooks or authentication.";
constexpr const char* not_read = "Present only. Contents were not read or loaded.";

bool is_real_folder(const fs::path& path) {
    std::error_code error;
    return fs::symlink_status(path, error).type() == fs::file_type::directory;
}

fs::path resolve_folder(const std::string& folder) {
    if (!folder.starts_with('/')) throw Failure{"Choose an absolute profile or skills directory"};
    const fs::path root =
        base::or_fail("Selected directory is unavailable", [&] { return fs::canonical(folder); });
    if (!is_real_folder(root) || !root.has_relative_path())
        throw Failure{"Choose a specific profile or skills directory, not a drive"};
    for (const fs::path& step : root) {
        const std::string name = base::lower(step.string());
        if (name == "zozeva" || name == "ovrela")
            throw Failure{"Zozeva and OVRELA are outside this inventory"};
    }
    return root;
}

// Lists known files in the selected folder. Follows links that stay inside it.
class Inventory {
  public:
    Inventory(std::string_view method, fs::path root) : method_(method), root_(std::move(root)) {}

    Json build() {
        add_own_skill();
        for (const char* const file : {".codex-plugin/plugin.json", ".claude-plugin/plugin.json"})
            add(file, "plugin", "setup-required", needs_setup);
        add(".mcp.json", "connection-config", "setup-required", needs_setup);
        add(method_ == "codex" ? "config.toml" : "settings.json", "configuration", "disabled", not_read);
        add(accounts::find_method(method_)->instructions, "instructions", "disabled", not_read);
        add_skills();
        return {
            {"method", method_},
            {"root", base::valid_utf8(root_.string())},
            {"items", std::move(items_)},
            {"truncated", is_cut_},
            {"activated", false},
            {"limitations",
             {"Metadata only; file contents, credentials and history were not read.",
              "Plugin and MCP inventories require a separate supported CLI review; no server was started.",
              "Detection does not grant tools or transfer cloud account settings."}}};
    }

  private:
    // Returns the resolved path, nullopt if it leads out of the folder.
    std::optional<fs::path> inside(const fs::path& path) const {
        std::error_code error;
        const fs::path real = fs::canonical(path, error);
        if (error || !base::is_inside(real, root_)) return std::nullopt;
        return real;
    }
    std::optional<fs::path> file_inside(const fs::path& path) const {
        const auto real = inside(path);
        std::error_code error;
        if (!real || fs::symlink_status(*real, error).type() != fs::file_type::regular) return std::nullopt;
        return real;
    }

    void add_item(const std::string& name, const fs::path& path, const char* kind, const char* state,
                  const char* detail) {
        items_.push_back({{"name", base::valid_utf8(name)},
                          {"path", base::valid_utf8(path.string())},
                          {"kind", kind},
                          {"state", state},
                          {"detail", detail}});
    }
    void add(const std::string& name, const char* kind, const char* state, const char* detail) {
        if (const auto file = file_inside(root_ / name)) add_item(name, *file, kind, state, detail);
    }

    void add_own_skill() {
        const auto file = file_inside(root_ / "SKILL.md");
        if (!file) return;
        add_item(root_.filename().string(), *file, "skill", "disabled",
                 "Selected folder is itself a skill package. Review contents and dependencies before "
                 "assigning.");
    }

    void add_skills() {
        const fs::path skills = is_real_folder(root_ / "skills") ? root_ / "skills" : root_;
        if (!inside(skills)) return;
        for (const fs::path& entry : entries_of(skills)) {
            if (items_.size() >= max_items) {
                is_cut_ = true;
                return;
            }
            const auto folder = inside(entry);
            const auto file = file_inside(entry / "SKILL.md");
            if (!folder || !is_real_folder(*folder) || !file) continue;
            add_item(entry.filename().string(), *file, "skill", "disabled", describe(*folder));
        }
    }
    std::vector<fs::path> entries_of(const fs::path& folder) {
        std::vector<fs::path> entries;
        std::error_code error;
        fs::directory_iterator next{folder, error};
        if (error) throw Failure{"Cannot list selected directory"};
        for (; !error && next != fs::directory_iterator{}; next.increment(error)) {
            if (entries.size() == max_entries) {
                is_cut_ = true;
                break;
            }
            entries.push_back(next->path());
        }
        std::ranges::sort(entries);
        return entries;
    }
    static const char* describe(const fs::path& skill) {
        for (const char* const part : {"scripts", "hooks", "references", "assets"}) {
            std::error_code error;
            if (fs::exists(fs::symlink_status(skill / part, error)))
                return "Supporting files present; compatibility and actions need review.";
        }
        return "SKILL.md present; instruction and tool compatibility need review.";
    }

    const std::string method_;
    const fs::path root_;
    Json items_ = Json::array();
    bool is_cut_ = false;
};

std::string read_item(const fs::path& file) {
    std::error_code error;
    const auto size = fs::file_size(file, error);
    if (error) throw Failure{"Cannot inspect selected file"};
    if (size > max_bytes) throw Failure{"Selected file exceeds the 64 KiB review limit"};
    std::string text;
    base::or_fail("Cannot read selected item", [&] { text = base::read_file(file, max_bytes, false); });
    if (!base::is_utf8(text)) throw Failure{"Selected item must be UTF-8 text"};
    return text;
}

// Returns what the text seems to need besides being read. These are only hints for the user.
Json requirements_of(std::string_view text) {
    constexpr std::pair<const char*, const char*> markers[] = {
        {"!`", "Dynamic shell interpolation"}, {"```!", "Dynamic shell block"},
        {"allowed-tools:", "Declared tools"},  {"hooks:", "Hooks"},
        {"context: fork", "Forked context"},   {"mcp", "MCP/tool connection"},
        {"scripts/", "Supporting scripts"},    {"references/", "Supporting references"}};
    const std::string lower = base::lower(text);
    Json found = Json::array();
    for (const auto& [marker, label] : markers) {
        if (lower.find(marker) != std::string::npos) found.push_back(label);
    }
    return found;
}

Json settings_in(std::string_view text) {
    constexpr const char* names[] = {
        "model", "model_provider", "mcp_servers", "plugins", "hooks",   "skills",   "permissions",
        "env",   "enabledPlugins", "mcpServers",  "name",    "version", "commands", "agents"};
    Json found = Json::array();
    for (const char* const name : names) {
        if (text.find(name) != std::string_view::npos) found.push_back(name);
    }
    return found;
}

}  // namespace

bool is_supported(const Json& account) {
    return !accounts::method_of(account).instructions.empty();
}

Json list_profile(std::string_view method, const std::string& folder, bool confirmed) {
    if (!confirmed) throw Failure{"Confirm this metadata-only inspection first"};
    if (!is_supported({{"method", method}})) throw Failure{"Choose a supported local CLI account"};
    return Inventory{method, resolve_folder(folder)}.build();
}

Json preview_item(std::string_view method, const std::string& folder, const std::string& item,
                  bool confirmed) {
    const Json items = list_profile(method, folder, confirmed)["items"];
    const fs::path file = base::or_fail("Selected item is unavailable", [&] { return fs::canonical(item); });
    const auto found = std::ranges::find_if(
        items, [&](const Json& known) { return base::text_equals(known, "path", file.string()); });
    if (found == items.end()) throw Failure{"Select an item from this inventory"};

    const std::string text = read_item(file);
    Json preview = {{"name", (*found)["name"]},
                    {"kind", (*found)["kind"]},
                    {"path", (*found)["path"]},
                    {"digest", base::sha256_hex(text)}};
    if (preview["kind"] == "instructions" || preview["kind"] == "skill") {
        preview.update(
            {{"content", text},
             {"canApply", true},
             {"mode", "reviewed-instructions"},
             {"requirements", requirements_of(text)},
             {"notice",
              "Instruction snapshot only. No native skill loader, supporting files, substitutions, scripts, "
              "hooks, MCP or plugin runtime is enabled. Review for private information before assigning. The "
              "exact text enters each new request's approval preview."}});
    } else {
        preview.update(
            {{"content",
              "Configuration values are intentionally hidden. Whole-profile/configuration activation is not "
              "supported."},
             {"canApply", false},
             {"mode", "compatibility-only"},
             {"requirements", settings_in(text)},
             {"notice",
              "Detected key names are hints, not a parsed effective configuration or verified capability. "
              "Reuse requires a scoped native plugin/MCP adapter and separate authorization. No server or "
              "hook was started."}});
    }
    return preview;
}

}  // namespace environments
