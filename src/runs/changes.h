#pragma once

#include "providers/run.h"

namespace runs {

// Notes on the task what the run changed in its folder. When it did and has an answer, the task's own test
// command runs, whose outcome is noted too.
void note_changes(providers::Run& run, bool has_answer);

// The same for runs that ended with the app. Fails as the store does; what is left then waits for the next
// call.
void note_interrupted_changes(store::Profile& profile);

}  // namespace runs
