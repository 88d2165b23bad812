#pragma once

#include "store/settings_rows.h"

namespace planning {

inline void shorten_plan(Json& plan) {
    plan["versionCount"] = base::array(plan, "versions").size();
    plan["versions"] = nullptr;
}

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "todos", .refusal = "Use the Tasks window", .shown = store::nothing},
    {.id = "agent-plan:",
     .kind = "agent-plan",
     .refusal = "Use the plan window",
     .shown = store::rewritten<shorten_plan>},
};

}  // namespace planning
