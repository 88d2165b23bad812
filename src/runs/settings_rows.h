#pragma once

#include "store/settings_rows.h"

namespace runs {

inline constexpr std::string_view next_part_prefix = "next-part:";

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "skill-verified:", .kind = "skill-verified", .cached = store::hide_row},
    {.id = next_part_prefix,
     .kind = "next-part",
     .write_error = store::managed_by_app,
     .cached = store::hide_row,
     .on_restored = [](Json& row) { row["restored"] = true; }},  // the next part may already exist
};

}  // namespace runs
