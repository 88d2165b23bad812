#pragma once

#include <string>

#include "store/connection.h"

// Builds the message to the agent of a workflow step from the record of the run.
namespace automation {

std::size_t current_step_index(const Json& run);

// Returns the output of the last agent, null if there is none yet.
const Json& last_result(const Json& run LIFETIME_BOUND);

// Returns the step's prompt, followed by the previous result or the user's input for this start, and the
// user's last note.
std::string build_step_message(store::Connection& db, const Json& run, const Json& step);

}  // namespace automation
