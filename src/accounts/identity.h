#pragma once

#include "store/connection.h"

// Detects accounts that are signed in to the same subscription. The one that was stored first keeps it. The
// other is marked as its duplicate, so that limits and runs are not counted twice.
namespace accounts {

// Saves on the account which identity group was observed (null: none reported) and whether another account
// already has it. Deletes data about the previous identity.
void refresh_account_identity(store::Connection& db, Json& account, const Json& group);

// Ignores a value that is not an email address.
void save_observed_identity_email(Json& account, const Json& email);

}  // namespace accounts
