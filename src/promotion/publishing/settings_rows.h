#pragma once

#include <algorithm>

#include "store/settings_rows.h"

namespace publishing {

// Removes the credentials that the app manages itself. The page neither gets nor sends them.
inline void remove_app_members(Json& credentials) {
    std::erase_if(credentials.get_ref<Json::object_t&>(),
                  [](const auto& member) { return member.first.starts_with('_'); });
}

inline void mask_credentials(Json& channel) {
    constexpr std::string_view plain[] = {
        "user",     "from",      "pageId",    "privacy",      "igUserId",
        "username", "clientId",  "imapHost",  "imapPort",     "smtpHost",
        "smtpPort", "subreddit", "clientKey", "connectionId", "connectionRevision"};
    Json& all = channel["credentials"];
    if (!all.is_object()) return;
    remove_app_members(all);
    for (const auto& [name, value] : all.items()) {
        if (std::ranges::count(plain, name) == 0) value = store::secret_placeholder(value);
    }
}

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "publish-channel:",
     .kind = "publish-channel",
     .write_error = "Use the publishing workflow",
     .shown = store::rewrite_row<mask_credentials>,
     .on_restored = store::switch_off},
};

}  // namespace publishing
