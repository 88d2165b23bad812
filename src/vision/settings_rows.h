#pragma once

#include "store/settings_rows.h"

namespace vision {

inline constexpr std::string_view requests_rows = "board-requests:";  // what an agent asked for; by its run

// A copy's boards are as the person left them then.
inline void forget_requests(Json& row) {
    row["requests"] = Json::array();
}

// The page asks for boards when it shows them: each may hold megabytes.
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
