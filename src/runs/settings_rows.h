#pragma once

#include "store/settings_rows.h"

namespace runs {

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "skill-verified:", .kind = "skill-verified", .kept = store::nothing},
};

}  // namespace runs
