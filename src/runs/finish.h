#pragma once

#include "runs/turns.h"
#include "store/connection.h"

namespace runs {

// Gives the run's record its last state and stores it with everything that a finished run leaves in the
// workspace. False when that could not be stored; the record then says so.
bool finish(providers::Run& run, const Outcome& outcome);

// The answer in the conversation (a summary: the conversation's note), what it used, the task and its event:
// all of it or nothing. Without an answer only the last two.
void save_finished_run(store::Connection& db, const Json& task, bool has_answer);

}  // namespace runs
