#pragma once

#include "store/settings_rows.h"

namespace user_servers {

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "mcp-servers"},  // the page gets the whole row
};

}  // namespace user_servers
