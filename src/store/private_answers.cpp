#include "store/private_answers.h"

#include "store/task_members.h"

namespace store {

void keep_private(Json& record, const Json& task) {
    constexpr std::string_view nobody = "nobody";
    if (!base::flag(task, task::is_private)) return;
    const std::string_view agent = base::text(task, "agentId");
    record[only_for] = agent.empty() ? nobody : agent;
}

}  // namespace store
