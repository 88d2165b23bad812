#include "providers/forbidden.h"

#include "store/task_members.h"
#include "tools/source/forbidden.h"

namespace providers {

std::vector<std::string> forbidden_by_settings(const AgentRun& agent, const platform::ProgramHome& program) {
    // The original folder, because a work copy lacks these settings.
    return source::forbidden_by_settings(program.folder(), base::text(agent.task(), store::task::work_folder),
                                         program.usual);
}

}  // namespace providers
