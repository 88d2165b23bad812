#pragma once

#include "base/json.h"
#include "store/rights.h"

namespace accounts {

// What a request asks of the account that serves it.
struct Wanted {
    store::Rights rights = store::Rights::answers;
    bool files = false;  // photos and files that the person attaches
};

enum class Fit {
    none,   // it can't do that
    loose,  // it does, but lets nobody decide who was to be asked
    full
};

// What an account can do, and whether it keeps to what its agent may.
Fit fit(const Json& account, const Wanted& wanted);

}  // namespace accounts
