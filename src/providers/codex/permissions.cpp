#include "providers/codex/permissions.h"

#include <fmt/format.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "platform/seal.h"
#include "programs/self_running_paths.h"
#include "providers/agent_process.h"
#include "providers/attached_files.h"

namespace providers {

namespace {

namespace fs = std::filesystem;
using Rules = nlohmann::ordered_json;

// In a closed folder Codex opens only what may be written, so what is in there is kept from that one by one.
void open_to_read(Rules& rules, const fs::path& folder) {
    rules[folder.string()] = "write";
    for (const auto& entry : base::entries_of(folder))
        rules[entry.string()] = "read";
}

// All of its folder but what other programs run by themselves. Codex takes no pattern for that, only places.
Rules own_folder(const AgentRun& agent) {
    Rules inside{{".", "write"}};
    for (const std::string_view name : programs::self_running_names)
        inside[std::string{name}] = "read";
    for (const fs::path& path : programs::further_self_running(agent.folder))
        inside[path.string()] = "read";
    return inside;
}

// Of its home it gets the plugins, and the place for its pictures.
void open_home(Rules& rules, const AgentRun& agent) {
    const fs::path home = agent_home(agent.profile_folder(), agent.account);
    if (!base::is_inside(home, agent.profile_folder())) return;
    std::error_code error;
    if (fs::exists(home / "plugins" / "cache", error)) open_to_read(rules, home / "plugins");
    const fs::path pictures = home / "generated_images";
    base::or_say("Cannot create task workspace", [&] { base::make_private_folder(pictures); });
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

// Reads the project's folder and the system's programs, and no file that may hold a secret. Codex starts
// itself again inside to run a command, and often lies in the user's home.
CodexPermissions codex_reads_folder(const AgentRun& agent) {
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

// It sees no other files: Codex shows its model any picture that it may read.
CodexPermissions codex_changes_folder(const AgentRun& agent) {
    return {"tavrel_folder",
            {{":root", "deny"}, {":minimal", "read"}, {":workspace_roots", own_folder(agent)}}};
}

// All that Codex's own "workspace-write" allows, less Tavrel's key and workspace: other accounts' keys lie
// there. The agent still reads what is there for it. Skills are not, for one that it adds would guide others.
CodexPermissions codex_asks(const AgentRun& agent) {
    Rules rules{{":root", "read"},
                {":workspace_roots", own_folder(agent)},
                {":tmpdir", "write"},
                {":slash_tmp", "write"},
                {platform::key_file().parent_path().string(), "deny"},
                {agent.profile_folder().string(), "deny"}};
    if (const auto attached = attached_files_folder(agent); !attached.empty()) open_to_read(rules, attached);
    if (agent.program.draws_pictures) open_home(rules, agent);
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
