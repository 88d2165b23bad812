#pragma once

#include <vector>

#include "base/failure.h"
#include "base/text.h"
#include "store/records.h"
#include "store/settings_rows.h"

namespace skills {

inline void leave_out_texts(Json& binding) {
    binding.erase("files");
    binding.erase("content");
}

// Maximum number of skills that an agent can learn with the user's approval.
inline constexpr std::size_t most_learned = 8;
inline std::vector<store::Record> learned_by(store::Connection& db, std::string_view agent) {
    if (agent.empty()) return {};  // an empty id would match the skills of all agents
    return store::find_records(db, store::Table::settings,
                               {.id_prefix = "skill-proposal:", .statuses = {"approved"}, .agent = agent});
}

inline void check_proposal(store::Connection& db, Json& row, const store::Record& stored) {
    const auto is_learned = [](const Json& skill) { return base::is_text(skill, "status", "approved"); };
    if (!is_learned(row) || (stored && is_learned(*stored))) return;
    if (learned_by(db, base::text(row, "agentId")).size() >= most_learned)
        throw Failure{"The agent has no room for another skill"};
}

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "skill-proposal:", .checked = check_proposal},
    {.id = "environment-binding:",
     .kind = "environment-binding",
     .refusal = "Use the reviewed environment workflow for skill and instruction bindings",
     .kept = store::rewritten<leave_out_texts>,
     .restored = store::switch_off},
    {.id = "role-pack-operation:", .refusal = store::by_the_app, .kept = store::nothing},
};

}  // namespace skills
