#pragma once

#include "store/settings_rows.h"

namespace promotion {

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "local-time", .is_automatic = true},
    {.id = "promotion-media:", .write_error = "Use the media library permission setting"},
};

}  // namespace promotion
