#pragma once

#include "store/settings_rows.h"

namespace folders {

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "workspace-folder",
     .kind = "shared-workspace-folder",
     .refusal = "Use the working-folder preview and confirmation workflow"},
    {.id = "workspace-folder-onboarding",
     .refusal = "Use the working-folder preview and confirmation workflow"},
    {.id = "repository-programs:",
     .kind = "repository-programs",
     .refusal = store::by_the_app,
     .kept = store::nothing},
    {.id = "agent-folders", .refusal = "Use the folders for agents setting"},
};

}  // namespace folders
