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
    std::optional<providers::Turn> turn;  // none: it failed
    std::string failure;
    WhyFailed why;  // as the failure tells it
};

// Takes the task to its answer, with further turns where trying again helps: without a session that could not
// be resumed, or once an overloaded service had some time. Waits are counted in such seconds.
Outcome take_turns(providers::Run& run, const TakeTurn& take_turn, std::chrono::milliseconds second);

}  // namespace runs
