#pragma once

#include "store/settings_rows.h"

namespace phone {

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "mobile-access", .restored = store::switch_off},
    // Not restored, so that removed phones stay locked out.
    {.id = "mobile-devices", .refusal = store::by_the_app, .shown = store::nothing, .is_todays = true},
    {.id = "mobile-relay", .refusal = store::by_the_app, .shown = store::nothing, .is_todays = true},
    // Exists if phones use Tailscale's https; `open` tells whether it is on now.
    {.id = "mobile-tailscale", .refusal = store::by_the_app, .shown = store::nothing},
};

}  // namespace phone
