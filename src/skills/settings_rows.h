#pragma once

#include <vector>

#include "base/failure.h"
#include "base/text.h"
#include "store/records.h"
#include "store/settings_rows.h"

namespace skills {

inline void remove_texts(Json& binding) {
    binding.erase("files");
    binding.erase("content");
}

// Maximum number of skills that an agent can learn with the user's approval.
inline constexpr std::size_t max_learned_skills = 8;
inline std::vector<store::Record> load_learned_skills(store::Connection& db, std::string_view agent) {
    if (agent.empty()) return {};  // an empty id would match the skills of all agents
    return store::find_records(db, store::Table::settings,
                               {.id_prefix = "skill-proposal:", .statuses = {"approved"}, .agent = agent});
}

inline void check_proposal(store::Connection& db, Json& row, const store::Record& stored) {
    const auto is_learned = [](const Json& skill) { return base::text_equals(skill, "status", "approved"); };
    if (!is_learned(row) || (stored && is_learned(*stored))) return;
    if (load_learned_skills(db, base::text(row, "agentId")).size() >= max_learned_skills)
        throw Failure{"The agent has no room for another skill"};
}

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "skill-proposal:", .check = check_proposal},
    {.id = "environment-binding:",
     .kind = "environment-binding",
     .write_error = "Use the reviewed environment workflow for skill and instruction bindings",
     .cached = store::rewrite_row<remove_texts>,
     .on_restored = store::switch_off},
    {.id = "role-pack-operation:", .write_error = store::managed_by_app, .cached = store::hide_row},
};

}  // namespace skills
