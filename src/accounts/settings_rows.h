#pragma once

#include "store/settings_rows.h"

namespace accounts {

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "api-key:",
     .write_error = "Use the connection form for API keys",
     .shown = store::hide_row,
     .on_account_deletion = store::OnAccountDeletion::remove},
    {.id = "account-observation:",
     .kind = "account-observation",
     .write_error = "Account observations are managed by the official metadata refresh",
     .is_automatic = true,
     .on_account_deletion = store::OnAccountDeletion::remove},
    {.id = "account-limit:",
     .kind = "account-limit",
     .write_error = "Account limits come from the provider",
     .is_automatic = true,
     .on_account_deletion = store::OnAccountDeletion::remove},
};

}  // namespace accounts
