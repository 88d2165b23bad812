#include "skills/servers.h"

#include "base/failure.h"
#include "base/files.h"
#include "providers/tool_servers.h"
#include "skills/library.h"
#include "skills/package.h"
#include "tools/server.h"

namespace skills {

namespace {

constexpr const char* server_name = "tavrel_skills";
constexpr std::size_t max_bytes = 64 << 20;

Json read_skill(const Json& arguments) {
    const BuiltInSkill* const skill = find_built_in_skill(base::text(arguments, "name"));
    if (!skill || arguments.size() != 1) throw Failure{"Choose exactly one listed skill name."};
    return tools::plain_text(skill->text);
}

Json load_references(const std::filesystem::path& folder) {
    const std::string text = base::or_fail(
        "Missing reviewed resources", [&] { return base::read_file(folder / "resources.json", max_bytes); });
    const auto references = base::parse_json(text);
    if (!references) throw Failure{"Invalid reviewed resources"};
    return *references;
}

// Whether the agent reads the references of packages with the tool server. Claude Code does; Codex has
// them in its context.
bool reads_references(const providers::AgentRun& agent) {
    return agent.skills && agent.program.method.skills != "codex";
}

}  // namespace

void serve_library() {
    Json names = Json::array();
    for (const BuiltInSkill& skill : library())
        names.push_back(skill.name);
    tools::serve(
        tools::skills_server,
        {{tools::describe("read_skill",
                          "Read one built-in Tavrel skill (a work procedure) by its name. No external "
                          "access, files or commands.",
                          {{"name", {{"type", "string"}, {"enum", names}}}}, {"name"}),
          read_skill}});
}

void serve_references(const std::filesystem::path& folder) {
    const Json references = load_references(folder);
    const auto read = [&](const Json& arguments) {
        const std::string_view path = base::text(arguments, "path");
        const auto text = base::optional_text(references, path);
        if (!text || !is_safe_path(path))
            throw Failure{"Unavailable: choose an exact reviewed resource path"};
        return Json(*text);
    };
    tools::serve(tools::reviewed_skill_server,
                 {{.descriptor = tools::describe("read_reference",
                                                 "Read a reviewed native skill resource by its exact listed "
                                                 "path. No filesystem access or execution.",
                                                 {{"path", {{"type", "string"}}}}, {"path"}),
                   .run = read,
                   .is_long = true}});
}

bool has_library(const providers::AgentRun& agent) {
    return !reads_references(agent) && !base::flag(agent.task(), "quick") &&
           !selected_built_ins(agent.task()).empty();
}

std::optional<providers::ToolServer> offer_skills(const providers::AgentRun& agent) {
    if (reads_references(agent)) {
        return providers::make_app_server(server_name, {"read_reference"},
                                          {"--reviewed-skill-reader", agent.skills->folder.string()});
    }
    if (!has_library(agent)) return std::nullopt;
    return providers::make_app_server(server_name, {"read_skill"}, {"--tavrel-skills-mcp"});
}

}  // namespace skills
