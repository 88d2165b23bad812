#pragma once

#include "store/settings_rows.h"

namespace connections {

inline constexpr const char* only_reviewed = "Use the reviewed service connection workflow";

inline void revoke(Json& row) {
    store::switch_off(row);
    row["revoked"] = true;
    row["status"] = "needs-authorization";
}

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "service-connection:",
     .kind = "service-connection",
     .write_error = only_reviewed,
     .on_restored = revoke},
    {.id = "connection-preview:",
     .kind = "connection-preview",
     .write_error = only_reviewed,
     .cached = store::hide_row,
     .on_restored = revoke},
    {.id = "connection-snapshot:",
     .kind = "connection-snapshot",
     .write_error = only_reviewed,
     .on_restored = revoke},
};

}  // namespace connections
