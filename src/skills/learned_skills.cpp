#include "skills/learned_skills.h"

#include <fmt/format.h>

#include "skills/settings_rows.h"

namespace skills {

std::string tell_learned_skills(const providers::AgentRun& agent) {
    const std::string_view learner = base::text(agent.task(), "agentId");
    if (!agent.purpose.is_chat || learner.empty()) return {};
    const auto db = agent.run.profile().workspace.lock();
    const std::vector<store::Record> learned = learned_by(*db, learner);
    std::string text;
    for (std::size_t i = 0; i < std::min(most_learned, learned.size()); ++i) {
        text += fmt::format("\n\nSkill you learned, approved by the user ({}): {}\n{}",
                            base::text(*learned[i], "name"), base::text(*learned[i], "description"),
                            base::text(*learned[i], "instructions"));
    }
    return text;
}

}  // namespace skills
