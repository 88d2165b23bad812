#pragma once

#include "accounts/record.h"
#include "base/failure.h"
#include "providers/run.h"

namespace providers {

struct Turn {
    std::string answer;
    Json usage;
};

// Kinds of failures whose cause is certain, whatever the message says: the account's usage limit is reached,
// the request is too long for the model, or the user has to sign in again.
inline constexpr const char* limit_reached = "limit";
inline constexpr const char* too_long = "long";
using accounts::signed_out;

// Carries out an approved request with its account: a chat with a service, or a whole run of an agent
// program. Whatever is received before the end is in the run's answer, activity and record. Fails with a
// message for the user, with "Run cancelled" if the run was stopped. The caller must have checked that the
// approval is still valid (runs/approval_check.h).
Turn run_turn(Run& run);

}  // namespace providers
