#pragma once

#include "store/settings_rows.h"

namespace connections {

inline constexpr const char* only_reviewed = "Use the reviewed service connection workflow";

inline void take_back(Json& row) {
    store::switch_off(row);
    row["revoked"] = true;
    row["status"] = "needs-authorization";
}

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "service-connection:",
     .kind = "service-connection",
     .refusal = only_reviewed,
     .restored = take_back},
    {.id = "connection-preview:",
     .kind = "connection-preview",
     .refusal = only_reviewed,
     .kept = store::nothing,
     .restored = take_back},
    {.id = "connection-snapshot:",
     .kind = "connection-snapshot",
     .refusal = only_reviewed,
     .restored = take_back},
};

}  // namespace connections
