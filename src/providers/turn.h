#pragma once

#include "base/failure.h"
#include "providers/run.h"

namespace providers {

struct Turn {
    std::string answer;
    Json usage;
};

// The account is used up, and its service said so by a sign, whatever its words were.
class LimitReached : public Failure {
  public:
    using Failure::Failure;
};

// Carries out one approved request with its account: a chat with a service or a whole run of an agent
// program. What comes before the end is in the run's answer, activity and record. Fails with the sentence for
// the user; "Run cancelled" when the run was stopped. Whoever calls it has checked that the approval still
// holds (runs/approval_check.h).
Turn run_turn(Run& run);

}  // namespace providers
