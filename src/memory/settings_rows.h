#pragma once

#include "store/settings_rows.h"

namespace memory {

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "project-card:", .refusal = "Use the project card"},
    {.id = "project-card-proposal:", .refusal = "Use the project card"},
};

}  // namespace memory
