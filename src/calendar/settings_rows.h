#pragma once

#include "store/settings_rows.h"

namespace calendar {

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "calendar:"},  // the page gets the whole row
};

}  // namespace calendar
