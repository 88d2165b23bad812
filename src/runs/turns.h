#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>

#include "providers/turn.h"
#include "runs/why_failed.h"

namespace runs {

using TakeTurn = std::function<providers::Turn(providers::Run&)>;

struct Outcome {
    std::optional<providers::Turn> turn;  // nullopt: it failed
    std::string failure;
    WhyFailed why;  // derived from the failure
};

// Runs the task until it has an answer. Takes further turns if they may help: with another model if the plan
// lacks the credits for this one, without a session that could not be resumed, after a wait for an overloaded
// service, or on another account. `second` is the unit of the waits.
Outcome take_turns(providers::Run& run, const TakeTurn& take_turn, std::chrono::milliseconds second);

}  // namespace runs
