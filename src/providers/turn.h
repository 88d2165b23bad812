#pragma once

#include "accounts/record.h"
#include "base/failure.h"
#include "providers/run.h"

namespace providers {

struct Turn {
    std::string answer;
    Json usage;
};

// Kinds of failures that are certain, whatever the words of a program or service are: the account is used up,
// the model can't take so much, or the owner has to sign in again.
inline constexpr const char* limit_reached = "limit";
inline constexpr const char* too_long = "long";
using accounts::signed_out;

// Carries out one approved request with its account: a chat with a service or a whole run of an agent
// program. What comes before the end is in the run's answer, activity and record. Fails with the sentence for
// the user; "Run cancelled" when the run was stopped. Whoever calls it has checked that the approval still
// holds (runs/approval_check.h).
Turn run_turn(Run& run);

}  // namespace providers
