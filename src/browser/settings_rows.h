#pragma once

#include "store/settings_rows.h"

namespace browser {

// The time at which a chat's agent last used its browser.
inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "browser-used:", .kind = "browser-used", .cached = store::hide_row},
};

}  // namespace browser
