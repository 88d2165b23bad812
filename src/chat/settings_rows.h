#pragma once

#include "store/settings_rows.h"

namespace chat {

inline constexpr std::string_view deleted_chats = "deleted-chats:";  // chats with files left to delete

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = deleted_chats, .write_error = store::managed_by_app, .shown = store::hide_row},
    {.id = "files-root", .write_error = "Use the Files window"},
    {.id = "files-folders",
     .write_error = "Use the Files window",
     .shown = store::hide_row,
     .is_automatic = true},
};

}  // namespace chat
