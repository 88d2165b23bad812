#pragma once

#include <filesystem>

#include "store/settings_rows.h"

namespace folders {

// Nobody has chosen the folder that Tavrel made by itself. On another computer it makes one there.
inline void forget_missing_automatic_folder(Json& row) {
    std::error_code error;
    if (base::flag(row, "automatic") && !std::filesystem::exists(base::text(row, "path"), error))
        row["path"] = nullptr;
}

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "workspace-folder",
     .kind = "shared-workspace-folder",
     .refusal = "Use the working-folder preview and confirmation workflow",
     .restored = forget_missing_automatic_folder},
    {.id = "workspace-folder-onboarding",
     .refusal = "Use the working-folder preview and confirmation workflow"},
    {.id = "repository-programs:",
     .kind = "repository-programs",
     .refusal = store::by_the_app,
     .kept = store::nothing},
    {.id = "agent-folders", .refusal = "Use the folders for agents setting"},
};

}  // namespace folders
