#pragma once

#include "store/settings_rows.h"

namespace phone {

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "mobile-access", .restored = store::switch_off},
    // Whoever was shut out stays out.
    {.id = "mobile-devices", .refusal = store::by_the_app, .shown = store::nothing, .is_todays = true},
    {.id = "mobile-relay", .refusal = store::by_the_app, .shown = store::nothing, .is_todays = true},
    // Whether phones come by Tailscale's encrypted way, and whether that is open now.
    {.id = "mobile-tailscale", .refusal = store::by_the_app, .shown = store::nothing},
};

}  // namespace phone
