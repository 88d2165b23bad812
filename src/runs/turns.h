#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>

#include "providers/turn.h"
#include "runs/failure_cause.h"

namespace runs {

using RunTurn = std::function<providers::Turn(providers::Run&)>;

struct Outcome {
    std::optional<providers::Turn> turn;  // nullopt: it failed
    std::string failure;
    FailureCause cause;  // derived from the failure
};

// Runs the task until it has an answer. Takes further turns if they may help: with another model if the plan
// lacks the credits for this one, without a session that could not be resumed, after a wait for an overloaded
// service, or on another account. Waits are multiples of `wait_unit`.
Outcome run_turns(providers::Run& run, const RunTurn& run_turn, std::chrono::milliseconds wait_unit);

}  // namespace runs
