#pragma once

#include "store/connection.h"

namespace accounts {

// What is left of an account, as a run or a check told it last.
struct Limits {
    Json windows = Json::array();  // in the form of an observation
    Json plan;
    bool take_work = true;  // for now: they are not reached, and the sign-in has not ended
};
Limits read_limits(store::Connection& db, const Json& account);

// A run was refused because the account is used up. Unless that is known with its end, it takes no work for
// some minutes.
void note_refusal(store::Connection& db, std::string_view account);

}  // namespace accounts
