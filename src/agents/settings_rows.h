#pragma once

#include "store/settings_rows.h"

namespace agents {

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "agent-inbox:", .kind = "agent-inbox", .refusal = store::by_the_app, .kept = store::nothing},
    {.id = "agent-requests:",
     .kind = "agent-requests",
     .refusal = store::by_the_app,
     .kept = store::nothing,
     .restored = [](Json& row) { row["restored"] = true; }},  // remaining requests are not carried out
};

}  // namespace agents
