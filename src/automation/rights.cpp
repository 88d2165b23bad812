#include "automation/rights.h"

#include <algorithm>

namespace automation {

namespace {

std::string first_project(const Json& agent) {
    const Json& projects = base::array(agent, "projects");
    return projects.empty() || !projects[0].is_string() ? "" : projects[0].get<std::string>();
}

}  // namespace

Json rights_of(const Json& agent) {
    std::vector<std::string> commands = base::texts(agent, "allowedCommands");
    std::ranges::sort(commands);
    std::vector<std::string> plugins;
    for (const Json& plugin : base::array(agent, "plugins"))
        plugins.push_back(base::write_json(plugin));
    std::ranges::sort(plugins);
    return {{"allowedCommands", commands},
            {"isolated", base::flag(agent, "isolated")},
            {"permission", base::text(agent, "permission", "read-only")},
            {"personalSetup", base::flag(agent, "personalSetup", true)},
            {"plugins", plugins},
            {"project", first_project(agent)}};
}

bool are_accepted(const Json& accepted, const Json& agent) {
    const Json rights = rights_of(agent);
    return accepted.is_object() ? accepted == rights : rights["permission"] == "read-only";
}

}  // namespace automation
