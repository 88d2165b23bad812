#pragma once

#include "store/settings_rows.h"

namespace accounts {

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "api-key:",
     .refusal = "Use the connection form for API keys",
     .shown = store::nothing,
     .without_account = store::WithoutAccount::goes},
    {.id = "account-observation:",
     .kind = "account-observation",
     .refusal = "Account observations are managed by the official metadata refresh",
     .is_unasked = true,
     .without_account = store::WithoutAccount::goes},
    {.id = "account-limit:",
     .kind = "account-limit",
     .refusal = "Account limits come from the provider",
     .is_unasked = true,
     .without_account = store::WithoutAccount::goes},
};

}  // namespace accounts
