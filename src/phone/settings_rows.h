#pragma once

#include "store/settings_rows.h"

namespace phone {

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "mobile-access", .on_restored = store::switch_off},
    // Not restored, so that removed phones stay locked out.
    {.id = "mobile-devices",
     .write_error = store::managed_by_app,
     .shown = store::hide_row,
     .survives_restore = true},
    {.id = "mobile-relay",
     .write_error = store::managed_by_app,
     .shown = store::hide_row,
     .survives_restore = true},
    // Exists if phones use Tailscale's https; `open` tells whether it is on now.
    {.id = "mobile-tailscale", .write_error = store::managed_by_app, .shown = store::hide_row},
};

}  // namespace phone
