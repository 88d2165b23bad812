#include "providers/forbidden.h"

#include "store/task_members.h"
#include "tools/source/forbidden.h"

namespace providers {

std::vector<std::string> forbidden_by_settings(const AgentRun& agent, std::string_view settings_folder) {
    // The person's own folder: a copy of it lacks them.
    return source::forbidden_by_settings(base::text(agent.task(), store::task::work_folder), settings_folder);
}

}  // namespace providers
