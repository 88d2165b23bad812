#pragma once

#include "providers/run.h"
#include "store/restore_points/restore_points.h"

namespace runs {

// What the task changed in its folder, or in the copy of it, since its restore point.
restore_points::Changes list_changes(const std::filesystem::path& profile, const Json& task,
                                     std::stop_token stop = {});

// Notes on the task what the run changed in its folder. When it did and has an answer, the task's own test
// command runs, whose outcome is noted too.
void note_changes(providers::Run& run, bool has_answer);

// The same for runs that ended with the app. Fails as the store does; what is left then waits for the next
// call.
void note_interrupted_changes(store::Profile& profile, const std::stop_token& stop = {});

}  // namespace runs
