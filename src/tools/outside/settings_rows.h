#pragma once

#include "store/settings_rows.h"

namespace outside {

inline void mask_environments(Json& row) {
    if (!base::member(row, "servers").is_array()) return;
    for (Json& server : row["servers"]) {
        if (!base::member(server, "env").is_object()) continue;
        for (Json& value : server["env"])
            value = store::saved_or_empty(value);
    }
}

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "mcp-servers", .exported = store::rewritten<mask_environments>},
};

}  // namespace outside
