#pragma once

#include "store/settings_rows.h"

namespace chat {

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "files-root", .refusal = "Use the Files window"},
    {.id = "files-folders", .refusal = "Use the Files window", .shown = store::nothing, .is_unasked = true},
};

}  // namespace chat
