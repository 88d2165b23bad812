#pragma once

#include "store/connection.h"

// Two accounts can be signed in to the same person's subscription. The one that was stored first keeps it,
// the other one is marked as its duplicate, so that limits and runs do not count one subscription twice.
namespace accounts {

// Notes on the account which identity was observed (an identity group, or null when none was told) and
// whether another account already holds it. What was kept about an earlier identity is deleted.
void refresh_account_identity(store::Connection& db, Json& account, const Json& group);

void save_observed_identity_email(Json& account,
                                  const Json& email);  // changes nothing unless it is an address

}  // namespace accounts
