#include "providers/deny_rules.h"

#include "store/task_members.h"
#include "tools/source/deny_rules.h"

namespace providers {

std::vector<std::string> read_deny_rules(const AgentRun& agent, const platform::ProgramHome& program) {
    // The original folder, because a work copy lacks these settings.
    return source::read_deny_rules(program.folder(), base::text(agent.task(), store::task::work_folder),
                                   program.default_folder);
}

}  // namespace providers
