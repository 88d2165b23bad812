#pragma once

#include "store/settings_rows.h"

namespace calendar {

// Whoever has a calendar's private address reads all of it.
inline void hide_address(Json& calendar) {
    if (calendar.contains("url")) calendar["url"] = store::saved_or_empty(calendar["url"]);
}

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "calendar:", .exported = store::rewritten<hide_address>},
};

}  // namespace calendar
