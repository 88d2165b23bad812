#include "providers/codex/permissions.h"

#include <fmt/format.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "platform/seal.h"
#include "programs/autorun_paths.h"
#include "providers/agent_process.h"
#include "providers/attached_files.h"

namespace providers {

namespace {

namespace fs = std::filesystem;
using Rules = nlohmann::ordered_json;

// Makes a folder readable inside a denied one. Codex opens only writable folders there, so each entry of this
// one is then set to read-only.
void allow_reading(Rules& rules, const fs::path& folder) {
    rules[folder.string()] = "write";
    for (const auto& entry : base::entries_of(folder))
        rules[entry.string()] = "read";
}

// Returns write access to the working folder, except for files that other programs run automatically. Codex
// accepts only paths for these, no patterns.
Rules work_folder_rules(const AgentRun& agent) {
    Rules inside{{".", "write"}};
    for (const std::string_view name : programs::autorun_names)
        inside[std::string{name}] = "read";
    for (const fs::path& path : programs::find_autorun_paths(agent.folder))
        inside[path.string()] = "read";
    return inside;
}

// Allows access to the plugins in the account's home and to the folder for generated pictures.
void allow_home_folders(Rules& rules, const AgentRun& agent) {
    const fs::path home = agent_home(agent.profile_folder(), agent.account);
    if (!base::is_inside(home, agent.profile_folder())) return;
    std::error_code error;
    if (fs::exists(home / "plugins" / "cache", error)) allow_reading(rules, home / "plugins");
    const fs::path pictures = home / "generated_images";
    base::or_fail("Cannot create task workspace", [&] { base::make_private_folder(pictures); });
    rules[pictures.string()] = "write";
}

std::string write_toml(const Rules& value) {
    if (!value.is_object()) return value.dump();
    std::vector<std::string> parts;
    for (const auto& [key, item] : value.items())
        parts.push_back((base::is_plain_id(key) ? key : Rules(key).dump()) + "=" + write_toml(item));
    return "{" + base::join(parts, ",") + "}";
}

}  // namespace

// Allows reading the project's folder and the system's programs, but no file that may contain a secret. Codex
// itself is included, because it starts itself again inside the sandbox to run a command, and is often
// installed in the user's home.
CodexPermissions codex_read_permissions(const AgentRun& agent) {
    Rules inside{{".", "read"}};
    for (const char* const secret :
         {".env", ".env.local", "**/.env*", "**/*.pem", "**/*.key", ".ssh", ".aws", ".codex", ".git"})
        inside[secret] = "deny";
    return {"quarn_readonly",
            {{":root", "deny"},
             {":minimal", "read"},
             {agent.file.string(), "read"},
             {"glob_scan_max_depth", 8},
             {":workspace_roots", std::move(inside)}}};
}

// Allows no other files, because Codex shows its model any picture that it may read.
CodexPermissions codex_edit_permissions(const AgentRun& agent) {
    return {"tavrel_folder",
            {{":root", "deny"}, {":minimal", "read"}, {":workspace_roots", work_folder_rules(agent)}}};
}

// Allows what Codex's own "workspace-write" does, except for Tavrel's key and workspace, which contain the
// keys of other accounts. Files there that are meant for the agent stay readable. Skills don't:
// allow_reading() would make their folder writable, and a skill that the agent adds there would guide others.
CodexPermissions codex_ask_permissions(const AgentRun& agent) {
    Rules rules{{":root", "read"},
                {":workspace_roots", work_folder_rules(agent)},
                {":tmpdir", "write"},
                {":slash_tmp", "write"},
                {platform::key_file().parent_path().string(), "deny"},
                {agent.profile_folder().string(), "deny"}};
    if (const auto attached = attached_files_folder(agent); !attached.empty()) allow_reading(rules, attached);
    if (agent.program.generates_images) allow_home_folders(rules, agent);
    return {"tavrel_work", std::move(rules)};
}

std::vector<std::string> as_codex_arguments(const CodexPermissions& permissions) {
    const auto& [name, files] = permissions;
    return {fmt::format("default_permissions=\"{}\"", name),
            fmt::format("permissions.{}.filesystem={}", name, write_toml(files)),
            fmt::format("permissions.{}.network.enabled=false", name)};
}

Json as_codex_settings(const CodexPermissions& permissions) {
    const auto& [name, files] = permissions;
    return {{"default_permissions", name},
            {"permissions", {{name, {{"filesystem", Json(files)}, {"network", {{"enabled", false}}}}}}}};
}

}  // namespace providers
