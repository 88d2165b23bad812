#pragma once

#include "store/connection.h"

namespace accounts {

// Usage limits of an account, as last reported by a run or a check.
struct Limits {
    Json windows = Json::array();  // in the format of an observation
    Json plan;
    bool is_signed_out = false;
    bool accepts_work = true;  // false while a limit is reached or the sign-in has expired
};
Limits read_limits(store::Connection& db, const Json& account);

// Call when a run was refused because the account is used up. Unless the limit is already known, the account
// takes no work for 10 minutes.
void record_limit_reached(store::Connection& db, std::string_view account);

}  // namespace accounts
