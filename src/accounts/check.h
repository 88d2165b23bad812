#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <optional>
#include <stop_token>
#include <string>

#include "accounts/busy.h"
#include "store/workspace.h"

namespace accounts {

// Asks the account's program or service whether it can be used, as whom and with which models. Gives
// `status`, `capabilities`, `diagnostics` and, where known, `models`, `modelEfforts`, `identityEmail` and
// `identityGroup`; fails with the sentence that says why it cannot. The key is there for accounts that have
// one saved. Ends early when it is told to.
using Discover = std::function<Json(const Json& account, const std::optional<std::string>& key,
                                    const std::stop_token& stop)>;

// Asks what an account's program or service tells of it besides: plan, limits, balance, models. Asks no model
// for it, and ends early when it is told to.
struct Reporter {
    std::function<Json(const Json& account, const std::optional<std::string>& key,
                       const std::stop_token& stop)>
        ask;
    std::chrono::seconds time{35};  // at most
    bool finds_expiry = false;      // it says so when the sign-in has come to its end

    // Brings what `ask` lacked when it failed with the kind `lacks_program`. That may take long, so
    // fetch_missing_programs() does it beside everything else.
    std::function<void(const std::stop_token& stop)> fetch{};
};

struct Accounts {
    BusyAccounts busy;
    std::map<std::string, Discover> ways;                // by the account's `method`
    std::map<std::string, Reporter> reporters{};         // the same; some accounts tell nothing
    std::map<std::string, std::int64_t> models_asked{};  // when, by account; for keep_accounts_up() alone
    std::function<void()> note_missing_program = [] {};  // begins fetch_missing_programs()
};

// Checks an account and notes the outcome on its record, which it returns. An account or key that is changed
// meanwhile is left as the change made it, and who removes the account ends the check.
Json check_account(store::Workspace& workspace, Accounts& accounts, const std::string& id);

// What a run has found out. The person sees it at the account and can sign in again.
void note_expired_sign_in(store::Connection& db, std::string_view id);

}  // namespace accounts
