#pragma once

#include <string>
#include <unistd.h>

#include "store/settings_rows.h"

namespace folders {

// Clears the folder in a restored backup if Tavrel had created it automatically and it isn't writable, as on
// another computer or for another user. Tavrel then creates a new one.
inline void forget_automatic_folder_of_others(Json& row) {
    const std::string path{base::text(row, "path")};
    if (base::flag(row, "automatic") && ::access(path.c_str(), W_OK) != 0) row["path"] = nullptr;
}

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "workspace-folder",
     .kind = "shared-workspace-folder",
     .refusal = "Use the working-folder preview and confirmation workflow",
     .restored = forget_automatic_folder_of_others},
    {.id = "workspace-folder-onboarding",
     .refusal = "Use the working-folder preview and confirmation workflow"},
    {.id = "repository-programs:",
     .kind = "repository-programs",
     .refusal = store::by_the_app,
     .kept = store::nothing},
    {.id = "agent-folders", .refusal = "Use the folders for agents setting"},
};

}  // namespace folders
