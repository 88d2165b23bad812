#pragma once

#include "store/settings_rows.h"

namespace vision {

// The page asks for boards when it shows them: each may hold megabytes.
inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "vision-board:",
     .kind = "vision-board",
     .refusal = "Use the Vision board window",
     .kept = store::nothing},
};

}  // namespace vision
