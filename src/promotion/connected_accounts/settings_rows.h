#pragma once

#include "store/settings_rows.h"

namespace connected_accounts {

// Removes the secrets of an account. If the sign-in can't be renewed, adds when it ends, so that the user can
// sign in again before a post fails.
inline void mask_sign_in(Json& account) {
    const Json& tokens = base::member(account, "tokens");
    if (tokens.is_object() && !base::member(tokens, "refresh_token").is_string())
        account["signInEndsAt"] = base::member(tokens, "expiresAt");
    account["hasClientSecret"] = store::has_text(base::member(account, "clientSecret"));
    account.erase("clientSecret");
    account.erase("tokens");
}

inline constexpr store::SettingsRow settings_rows[] = {
    {.id = "promotion-account:",
     .kind = "promotion-account",
     .write_error = "Use the service authorization workflow",
     .shown = store::rewrite_row<mask_sign_in>},
};

}  // namespace connected_accounts
