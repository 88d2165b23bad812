#pragma once

#include "store/settings_rows.h"

namespace promotion {

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "local-time", .is_unasked = true},
    {.id = "promotion-media:", .refusal = "Use the media library permission setting"},
};

}  // namespace promotion
