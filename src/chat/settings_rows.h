#pragma once

#include "store/settings_rows.h"

namespace chat {

inline constexpr std::string_view deleted_chats = "deleted-chats:";  // chats with files left to delete

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = deleted_chats, .refusal = store::by_the_app, .shown = store::nothing},
    {.id = "files-root", .refusal = "Use the Files window"},
    {.id = "files-folders", .refusal = "Use the Files window", .shown = store::nothing, .is_unasked = true},
};

}  // namespace chat
