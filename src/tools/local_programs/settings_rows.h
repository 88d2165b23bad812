#pragma once

#include "base/time.h"
#include "store/settings_rows.h"

namespace local_programs {

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "tool-install:",
     .kind = "tool-install",
     .write_error = "Program installation requires its own reviewed preview and confirmation",
     .on_interrupted = [](Json& row) { row["finishedAt"] = base::now_seconds(); }},
};

}  // namespace local_programs
