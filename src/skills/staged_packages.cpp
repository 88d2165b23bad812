#include "skills/staged_packages.h"

#include <fmt/format.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/required_text.h"
#include "base/text.h"
#include "programs/unsynced_file.h"
#include "skills/package.h"
#include "store/task_members.h"

namespace skills {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view main_file = "SKILL.md";
constexpr std::string_view manifest =
    R"({"name":"tavrel-reviewed","version":"1.0.0","description":"Explicitly reviewed Tavrel skills"})";

void write_staged_file(const fs::path& path, std::string_view content, const char* failure) {
    base::or_fail(failure, [&] {
        base::make_private_folder(path.parent_path());
        programs::write_unsynced_file(path, content);
    });
}

std::string checked_name(const Json& package) {
    const std::string name = base::required_text(package, "name", "Invalid native skill");
    if (!is_safe_path(name) || name.find('/') != std::string::npos) throw Failure{"Invalid skill name"};
    const Json& files = base::member(package, "files");
    if (!files.is_array()) throw Failure{"Missing native package"};
    if (base::text(package, "digest") != digest_of(files))
        throw Failure{"Native package integrity check failed"};
    return name;
}

std::string checked_content(const Json& file) {
    std::string content = base::required_text(file, "content", "Invalid native content");
    if (base::text(file, "digest") != base::sha256_hex(content))
        throw Failure{"Native file integrity check failed"};
    return content;
}

}  // namespace

PackageFolder::PackageFolder(const fs::path& skill_runs, const Json& packages) {
    base::or_fail("Cannot create native skill workspace", [&] { base::make_private_folder(skill_runs); });
    path_ =
        base::or_fail("Cannot resolve native skill workspace", [&] { return fs::canonical(skill_runs); }) /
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

PackageFolder::~PackageFolder() {
    remove();
}

void PackageFolder::fill(const Json& packages) const {
    Json references = Json::object();
    for (const Json& package : packages) {
        const std::string name = checked_name(package);
        for (const Json& file : package["files"]) {
            const std::string path = base::required_text(file, "path", "Invalid native file");
            if (!is_safe_path(path)) throw Failure{"Invalid native file path"};
            const std::string content = checked_content(file);
            for (const char* const skill_folder : {".agents/skills", "plugin/skills"})
                write_staged_file(path_ / skill_folder / name / path, content, "Cannot stage skill");
            if (path != main_file) references[name + '/' + path] = content;
        }
    }
    write_staged_file(path_ / "plugin" / ".claude-plugin" / "plugin.json", manifest,
                      "Cannot stage skill plugin");
    write_staged_file(path_ / "resources.json", base::serialize_json(references), "Cannot stage references");
}

// Deletes the folder, unless a link has replaced it.
void PackageFolder::remove() const {
    std::error_code error;
    if (fs::canonical(path_, error) == path_ && !error) fs::remove_all(path_, error);
}

std::optional<providers::StagedSkills> stage_packages(const providers::AgentRun& agent) {
    const Json& packages = base::array(agent.task(), store::task::skill_packages);
    if (packages.empty() || !agent.purpose.has_tools) return std::nullopt;
    auto folder = std::make_shared<PackageFolder>(agent.profile_folder() / "skill-runs", packages);
    providers::StagedSkills staged{folder->path(), {}, folder};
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
    std::string text = fmt::format(
        "Native skill selection: {}. In Claude Code, invoke Skill with {}. Only reviewed resources are "
        "available. Shell, writes, external connections and hooks remain disabled. Do not invent resource "
        "contents.",
        base::join(calls, " "), base::join(names, ", "));
    if (method.skills != "codex") {
        return text +
               "\nUse the tavrel_skills read_reference MCP tool to read a package reference/template at "
               "<skill-name>/<relative-file>.";
    }
    text +=
        "\nCodex tool host remains disabled. Read the following approved resource text directly from this "
        "context; do not attempt tool calls for these resources.\n";
    for (const Json& package : packages) {
        for (const Json& file : base::array(package, "files")) {
            if (base::text_equals(file, "path", main_file)) continue;
            text += fmt::format("\nReviewed resource {}/{}\n{}\nEnd of reviewed resource.\n",
                                base::text(package, "name"), base::text(file, "path"),
                                base::text(file, "content"));
        }
    }
    return text;
}

// Codex ignores two skills that share a name, and most reviewed ones are also in the user's home. So it is
// told their paths.
std::string staged_packages_note(const providers::AgentRun& agent) {
    if (!agent.skills || agent.program.method.skills != "codex") return {};
    std::string text;
    for (const std::string& name : agent.skills->names) {
        const fs::path file = agent.skills->folder / ".agents" / "skills" / name / main_file;
        text += fmt::format("\n[${}]({})", name, file.string());
    }
    return text;
}

}  // namespace skills
