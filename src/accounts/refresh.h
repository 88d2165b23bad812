#pragma once

#include "accounts/check.h"

namespace accounts {

// Asks the account's program or service anew and keeps the answer as the account's observation, which it
// returns: {status, plan, limits, balance, models, authStatus, error …}. A program that does not answer is no
// failure; its last figures stay. With `force` also when it was asked a minute ago.
Json refresh_account(store::Workspace& workspace, Accounts& accounts, const std::string& id,
                     bool force = false, const std::stop_token& stop = {});

// One round of what keeps all accounts right by itself: each is asked once an hour. One that is being checked
// or signed in waits for the next round.
void keep_accounts_up(store::Workspace& workspace, Accounts& accounts, const std::stop_token& stop);

// Brings what accounts need to tell their figures, and asks them then. Until it is there, an account's
// observation has `program` "coming", or "missing" when it didn't come, and `error` says what is going on.
// Who removes the account ends its download. Tells whether there is news of an account.
bool fetch_missing_programs(store::Workspace& workspace, Accounts& accounts, const std::stop_token& stop);

// For a run that has met a limit: the next round asks the account for its figures.
void ask_in_next_round(store::Connection& db, std::string_view id);

}  // namespace accounts
