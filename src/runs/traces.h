#pragma once

#include "store/profile.h"

namespace runs {

// What a finished run leaves for later ones: the skills that proved useful, the agent's session to go on
// with, a note in the shared memory. None of it is worth a failure.
void leave_traces(store::Profile& profile, const Json& task, bool has_answer);

// The note alone, with what the run has led to as its answer.
void remember(store::Connection& db, const Json& task, std::string_view answer);

}  // namespace runs
