#pragma once

#include "store/settings_rows.h"

namespace promotion {

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "promotion-media:", .refusal = "Use the media library permission setting"},
};

}  // namespace promotion
