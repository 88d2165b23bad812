#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>

#include "accounts/busy.h"
#include "store/workspace.h"

namespace accounts {

// Asks the account's program or service whether it can be used, as whom and with which models. Gives
// `status`, `capabilities`, `diagnostics` and, where known, `models`, `modelEfforts`, `identityEmail` and
// `identityGroup`; fails with the sentence that says why it cannot. The key is there for accounts that have
// one saved.
using Discover = std::function<Json(const Json& account, const std::optional<std::string>& key)>;

struct Accounts {
    BusyAccounts busy;
    std::map<std::string, Discover> ways;  // by the account's `method`
};

// Checks an account and notes the outcome on its record, which it returns. An account or key that is changed
// meanwhile is left as the change made it.
Json check_account(store::Workspace& workspace, Accounts& accounts, const std::string& id);

}  // namespace accounts
