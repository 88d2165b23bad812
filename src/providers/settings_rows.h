#pragma once

#include "store/settings_rows.h"

namespace providers {

// A restored conversation begins a new session with its next turn, because the program's session continued
// after the backup.
inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "cli-session:",
     .kind = "cli-session",
     .cached = store::hide_row,
     .on_restored = [](Json& row) { row["at"] = 0; }},
};

}  // namespace providers
