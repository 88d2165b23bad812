#include "automation/rights.h"

#include <algorithm>

#include "store/agent_record.h"
#include "store/rights.h"

namespace automation {

Json rights_of(const Json& agent) {
    std::vector<std::string> commands = base::texts(agent, "allowedCommands");
    std::ranges::sort(commands);
    std::vector<std::string> plugins;
    for (const Json& plugin : base::array(agent, "plugins"))
        plugins.push_back(base::serialize_json(plugin));
    std::ranges::sort(plugins);
    return {{"allowedCommands", commands},
            {"isolated", base::flag(agent, "isolated")},
            {"permission", base::text(agent, "permission", "read-only")},
            {"personalSetup", base::flag(agent, "personalSetup", true)},
            {"plugins", plugins},
            {"project", store::first_project(agent)}};
}

bool are_rights_accepted(const Json& accepted, const Json& agent) {
    if (accepted.is_object()) return accepted == rights_of(agent);
    return !store::may_change_files(store::rights_of_agent(agent));
}

}  // namespace automation
