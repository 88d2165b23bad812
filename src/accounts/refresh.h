#pragma once

#include "accounts/check.h"

namespace accounts {

// Asks the account's program or service for its figures and returns them. They are saved as the account's
// observation: {status, plan, limits, balance, models, authStatus, error …}. A program that doesn't answer is
// not a failure; its last figures are kept. Results are reused for a minute, with `force` for 5 seconds.
Json refresh_account(store::Workspace& workspace, Accounts& accounts, const std::string& id,
                     bool force = false, const std::stop_token& stop = {});

// Runs one round of the background updates, which refresh each account once an hour. Accounts that are being
// checked or signed in are skipped until the next round.
void refresh_due_accounts(store::Workspace& workspace, Accounts& accounts, const std::stop_token& stop);

// Downloads the programs that accounts need to report their figures, then refreshes those accounts. Until
// then, an observation's `program` is "coming", or "missing" if the download failed, with the reason in
// `error`. Deleting an account cancels its download. Returns whether anything has changed for an account.
bool fetch_missing_programs(store::Workspace& workspace, Accounts& accounts, const std::stop_token& stop);

// Makes the next round refresh the account. Call when a run has reached a limit.
void refresh_in_next_round(store::Connection& db, std::string_view id);

}  // namespace accounts
