#pragma once

#include "store/settings_rows.h"

namespace providers {

// What a program keeps of a chat goes on behind a restored copy. Its next turn begins a new session.
inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "cli-session:",
     .kind = "cli-session",
     .kept = store::nothing,
     .restored = [](Json& row) { row["at"] = 0; }},
};

}  // namespace providers
