#pragma once

#include "providers/run.h"
#include "restore_points/restore_points.h"

namespace runs {

// What the task changed in its folder, or in the copy of it, since its restore point.
restore_points::Changes list_changes(const std::filesystem::path& profile, const Json& task,
                                     std::stop_token stop = {});

// Notes on the task what the run changed in its folder. When it did and has an answer, the task's own test
// command runs, whose outcome is noted too. A stop ends that, and the changes are listed after the run, or
// after the app's next start.
void note_changes(providers::Run& run, bool has_answer, const std::stop_token& app_ends);

// Once the task is saved: until the record says that nothing waits in the run's copy, the copy is all there
// is of its work.
void remove_unchanged_copy(const Json& task);

// At the start. Earlier versions removed a copy in its place before the task was saved, so that a kill left
// half of it, in which the agent seemed to have deleted the rest. Their copies are looked at once more.
void doubt_earlier_copies(store::Connection& db);

// When the changes of a run were listed that ended with the app: nobody knows when that was.
inline constexpr const char* changes_noted_at = "changesNotedAt";

// Notes the changes of runs that ended before they were listed. Fails as the store does; what is left then
// waits for the next call.
void note_left_changes(store::Profile& profile, const std::stop_token& stop = {});

}  // namespace runs
