#pragma once

#include "store/settings_rows.h"

namespace memory {

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "project-card:", .write_error = "Use the project card"},
    {.id = "project-card-proposal:", .write_error = "Use the project card"},
};

}  // namespace memory
