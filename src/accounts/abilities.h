#pragma once

#include "base/json.h"
#include "store/rights.h"

namespace accounts {

// Requirements of a request on the account that serves it.
struct Requirements {
    store::Rights rights = store::Rights::answers;
    bool files = false;  // photos and files attached by the user
};

enum class Fit {
    none,     // can't serve the request
    partial,  // serves it, but the user can't approve the agent's actions
    full
};

// Returns how well the account can serve the request within the agent's rights.
Fit fit(const Json& account, const Requirements& requirements);

}  // namespace accounts
