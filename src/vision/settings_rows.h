#pragma once

#include "store/settings_rows.h"

namespace vision {

inline constexpr std::string_view requests_id_prefix = "board-requests:";  // an agent's requests, by task id

// Drops unfinished requests, so that the boards of a restored backup stay as the user left them.
inline void clear_requests(Json& row) {
    row["requests"] = Json::array();
}

// The page doesn't cache boards, since each may have several megabytes. It asks for them when it shows them.
inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "vision-board:",
     .kind = "vision-board",
     .write_error = "Use the Vision board window",
     .cached = store::hide_row},
    {.id = requests_id_prefix,
     .kind = "board-requests",
     .write_error = store::managed_by_app,
     .shown = store::hide_row,
     .on_restored = clear_requests},
};

}  // namespace vision
