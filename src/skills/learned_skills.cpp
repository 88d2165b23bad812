#include "skills/learned_skills.h"

#include <fmt/format.h>

#include "skills/settings_rows.h"

namespace skills {

std::string learned_skills_note(const providers::AgentRun& agent) {
    const std::string_view learner = base::text(agent.task(), "agentId");
    if (!agent.purpose.is_chat || learner.empty()) return {};
    const auto db = agent.run.profile().workspace.lock();
    const std::vector<store::Record> learned = load_learned_skills(*db, learner);
    std::string text;
    for (std::size_t i = 0; i < std::min(max_learned_skills, learned.size()); ++i) {
        text += fmt::format("\n\nSkill you learned, approved by the user ({}): {}\n{}",
                            base::text(*learned[i], "name"), base::text(*learned[i], "description"),
                            base::text(*learned[i], "instructions"));
    }
    return text;
}

}  // namespace skills
