#pragma once

#include "store/settings_rows.h"

namespace vision {

inline constexpr std::string_view requests_rows = "board-requests:";  // an agent's requests, by task id

// Drops unfinished requests, so that the boards of a restored backup stay as the user left them.
inline void forget_requests(Json& row) {
    row["requests"] = Json::array();
}

// The page doesn't cache boards, since each may have several megabytes. It asks for them when it shows them.
inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "vision-board:",
     .kind = "vision-board",
     .refusal = "Use the Vision board window",
     .kept = store::nothing},
    {.id = requests_rows,
     .kind = "board-requests",
     .refusal = store::by_the_app,
     .shown = store::nothing,
     .restored = forget_requests},
};

}  // namespace vision
