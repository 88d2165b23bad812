#include "skills/run_workspace.h"

#include <fmt/format.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/needed_text.h"
#include "base/text.h"
#include "programs/quick_file.h"
#include "skills/package.h"
#include "store/task_members.h"

namespace skills {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view main_file = "SKILL.md";
constexpr std::string_view manifest =
    R"({"name":"tavrel-reviewed","version":"1.0.0","description":"Explicitly reviewed Tavrel skills"})";

void put(const fs::path& path, std::string_view content, const char* failure) {
    base::or_say(failure, [&] {
        base::make_private_folder(path.parent_path());
        programs::write_quick_file(path, content);
    });
}

std::string checked_name(const Json& package) {
    const std::string name = base::needed_text(package, "name", "Invalid native skill");
    if (!is_safe_path(name) || name.find('/') != std::string::npos) throw Failure{"Invalid skill name"};
    const Json& files = base::member(package, "files");
    if (!files.is_array()) throw Failure{"Missing native package"};
    if (base::text(package, "digest") != digest_of(files))
        throw Failure{"Native package integrity check failed"};
    return name;
}

std::string checked_content(const Json& file) {
    std::string content = base::needed_text(file, "content", "Invalid native content");
    if (base::text(file, "digest") != base::sha256_hex(content))
        throw Failure{"Native file integrity check failed"};
    return content;
}

}  // namespace

RunWorkspace::RunWorkspace(const fs::path& skill_runs, const Json& packages) {
    base::or_say("Cannot create native skill workspace", [&] { base::make_private_folder(skill_runs); });
    path_ = base::or_say("Cannot resolve native skill workspace", [&] { return fs::canonical(skill_runs); }) /
            base::new_uuid();
    std::error_code error;
    if (!fs::create_directory(path_, error)) throw Failure{"Cannot create native skill workspace"};
    try {
        fill(packages);
    } catch (...) {
        remove();
        throw;
    }
}

RunWorkspace::~RunWorkspace() {
    remove();
}

void RunWorkspace::fill(const Json& packages) const {
    Json references = Json::object();
    for (const Json& package : packages) {
        const std::string name = checked_name(package);
        for (const Json& file : package["files"]) {
            const std::string path = base::needed_text(file, "path", "Invalid native file");
            if (!is_safe_path(path)) throw Failure{"Invalid native file path"};
            const std::string content = checked_content(file);
            for (const char* const place : {".agents/skills", "plugin/skills"})
                put(path_ / place / name / path, content, "Cannot stage skill");
            if (path != main_file) references[name + '/' + path] = content;
        }
    }
    put(path_ / "plugin" / ".claude-plugin" / "plugin.json", manifest, "Cannot stage skill plugin");
    put(path_ / "resources.json", base::write_json(references), "Cannot stage references");
}

// Deletes the folder, unless a link has replaced it.
void RunWorkspace::remove() const {
    std::error_code error;
    if (fs::canonical(path_, error) == path_ && !error) fs::remove_all(path_, error);
}

std::optional<providers::StagedSkills> stage_packages(const providers::AgentRun& agent) {
    const Json& packages = base::array(agent.task(), store::task::packages);
    if (packages.empty() || !agent.purpose.has_tools) return std::nullopt;
    auto workspace = std::make_shared<RunWorkspace>(agent.profile_folder() / "skill-runs", packages);
    providers::StagedSkills staged{workspace->path(), {}, workspace};
    for (const Json& package : packages)
        staged.names.emplace_back(base::text(package, "name"));
    return staged;
}

std::string describe_packages(const Json& packages, const accounts::Method& method) {
    std::vector<std::string> calls, names;
    for (const Json& package : packages) {
        const auto name = base::optional_text(package, "name");
        if (!name) continue;
        calls.push_back("$" + *name);
        names.push_back("tavrel-reviewed:" + *name);
    }
    std::string told = fmt::format(
        "Native skill selection: {}. In Claude Code, invoke Skill with {}. Only reviewed resources are "
        "available. Shell, writes, external connections and hooks remain disabled. Do not invent resource "
        "contents.",
        base::join(calls, " "), base::join(names, ", "));
    if (method.skills != "codex") {
        return told +
               "\nUse the tavrel_skills read_reference MCP tool to read a package reference/template at "
               "<skill-name>/<relative-file>.";
    }
    told +=
        "\nCodex tool host remains disabled. Read the following approved resource text directly from this "
        "context; do not attempt tool calls for these resources.\n";
    for (const Json& package : packages) {
        for (const Json& file : base::array(package, "files")) {
            if (base::is_text(file, "path", main_file)) continue;
            told += fmt::format("\nReviewed resource {}/{}\n{}\nEnd of reviewed resource.\n",
                                base::text(package, "name"), base::text(file, "path"),
                                base::text(file, "content"));
        }
    }
    return told;
}

// Codex ignores two skills that share a name, and most reviewed ones are also in the user's home. So it is
// told their paths.
std::string tell_staged_packages(const providers::AgentRun& agent) {
    if (!agent.skills || agent.program.method.skills != "codex") return {};
    std::string told;
    for (const std::string& name : agent.skills->names) {
        const fs::path file = agent.skills->folder / ".agents" / "skills" / name / main_file;
        told += fmt::format("\n[${}]({})", name, file.string());
    }
    return told;
}

}  // namespace skills
