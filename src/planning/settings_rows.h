#pragma once

#include "store/settings_rows.h"

namespace planning {

inline void shorten_plan(Json& plan) {
    plan["versionCount"] = base::array(plan, "versions").size();
    plan["versions"] = nullptr;
}

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "todos", .write_error = "Use the Tasks window", .shown = store::hide_row},
    {.id = "agent-plan:",
     .kind = "agent-plan",
     .write_error = "Use the plan window",
     .shown = store::rewrite_row<shorten_plan>},
};

}  // namespace planning
