#pragma once

#include "store/settings_rows.h"

namespace agents {

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "agent-inbox:",
     .kind = "agent-inbox",
     .write_error = store::managed_by_app,
     .cached = store::hide_row},
    {.id = "agent-requests:",
     .kind = "agent-requests",
     .write_error = store::managed_by_app,
     .cached = store::hide_row,
     .on_restored = [](Json& row) { row["restored"] = true; }},  // remaining requests are not carried out
};

}  // namespace agents
