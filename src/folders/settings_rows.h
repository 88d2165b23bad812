#pragma once

#include <string>
#include <unistd.h>

#include "store/settings_rows.h"

namespace folders {

// Clears the folder in a restored backup if Tavrel had created it automatically and it isn't writable, as on
// another computer or for another user. Tavrel then creates a new one.
inline void clear_unusable_automatic_folder(Json& row) {
    const std::string path{base::text(row, "path")};
    if (base::flag(row, "automatic") && ::access(path.c_str(), W_OK) != 0) row["path"] = nullptr;
}

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "workspace-folder",
     .kind = "shared-workspace-folder",
     .write_error = "Use the working-folder preview and confirmation workflow",
     .on_restored = clear_unusable_automatic_folder},
    {.id = "workspace-folder-onboarding",
     .write_error = "Use the working-folder preview and confirmation workflow"},
    {.id = "repository-programs:",
     .kind = "repository-programs",
     .write_error = store::managed_by_app,
     .cached = store::hide_row},
    {.id = "agent-folders", .write_error = "Use the folders for agents setting"},
};

}  // namespace folders
