#pragma once

#include "store/settings_rows.h"

namespace runs {

inline constexpr std::string_view next_part_rows = "next-part:";

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "skill-verified:", .kind = "skill-verified", .kept = store::nothing},
    {.id = next_part_rows,
     .kind = "next-part",
     .refusal = store::by_the_app,
     .kept = store::nothing,
     .restored = [](Json& row) { row["restored"] = true; }},  // the next part may already exist
};

}  // namespace runs
