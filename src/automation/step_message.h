#pragma once

#include <string>

#include "store/connection.h"

// What the agent of a workflow's step is told, as the run's record has it.
namespace automation {

std::size_t place_of(const Json& run);  // of the step that it is at, from 0

// The last entry of an agent; null when none has had its turn.
const Json& last_result(const Json& run LIFETIME_BOUND);

// The step's own text, with the result before it or what the person gave for this start, and their last note.
std::string message_of(store::Connection& db, const Json& run, const Json& step);

}  // namespace automation
