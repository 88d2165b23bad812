#pragma once

#include "store/settings_rows.h"

namespace skills {

inline void leave_out_texts(Json& binding) {
    binding.erase("files");
    binding.erase("content");
}

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "environment-binding:",
     .kind = "environment-binding",
     .refusal = "Use the reviewed environment workflow for skill and instruction bindings",
     .kept = store::rewritten<leave_out_texts>,
     .restored = store::switch_off},
    {.id = "role-pack-operation:", .refusal = store::by_the_app, .kept = store::nothing},
};

}  // namespace skills
