#pragma once

#include "store/settings_rows.h"

namespace outside {

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "mcp-servers"},  // the page shows it whole
};

}  // namespace outside
