#pragma once

#include "store/profile.h"

namespace runs {

// Saves what later runs can use: the skills that were used, the agent's session, and a note in the shared
// memory. Failures are ignored.
void save_run_artifacts(store::Profile& profile, const Json& task, bool has_answer);

// Saves only the note, with `answer` as the result of the run.
void save_memory_note(store::Connection& db, const Json& task, std::string_view answer);

}  // namespace runs
