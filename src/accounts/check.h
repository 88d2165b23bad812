#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <optional>
#include <stop_token>
#include <string>

#include "accounts/account_locks.h"
#include "store/workspace.h"

namespace accounts {

// Checks whether the account's program or service can be used, as whom and with which models. Returns
// `status`, `capabilities`, `diagnostics` and, if known, `models`, `modelEfforts`, `remoteModels`,
// `identityEmail` and `identityGroup`. Fails with the reason if the account can't be used. `key` is nullopt
// if none is saved. Ends early when a stop is requested.
using Discover = std::function<Json(const Json& account, const std::optional<std::string>& key,
                                    const std::stop_token& stop)>;

// Source of an account's plan, limits, balance and models: its program or service. Asking it uses no model
// and ends early when a stop is requested.
struct Reporter {
    std::function<Json(const Json& account, const std::optional<std::string>& key,
                       const std::stop_token& stop)>
        ask;
    std::chrono::seconds timeout{35};  // timeout of `ask`
    bool finds_expiry = false;         // whether `ask` detects an expired sign-in

    // Downloads the program that `ask` needs, after `ask` has failed with the kind `lacks_program`. That can
    // take long, so fetch_missing_programs() does it in the background.
    std::function<void(const std::stop_token& stop)> fetch_program{};
};

struct Accounts {
    AccountLocks locks;
    std::map<std::string, Discover> discover_by_method;  // by the account's `method`
    std::map<std::string, Reporter> reporters{};  // by `method`, or "antigravity"; some accounts have none
    // Time of the last request for an account's models, in seconds since 1970. Only for
    // refresh_due_accounts().
    std::map<std::string, std::int64_t> models_requested_at{};
    std::function<void()> request_program_fetch = [] {};  // starts fetch_missing_programs()
};

// Checks an account, saves the result in its record and returns the record. Fails without a change if the
// account or its key is changed in the meantime. Deleting the account ends the check.
Json check_account(store::Workspace& workspace, Accounts& accounts, const std::string& id);

// Marks an account as disconnected after a run found its sign-in expired, so that the user can renew it.
void mark_sign_in_expired(store::Connection& db, std::string_view id);

}  // namespace accounts
