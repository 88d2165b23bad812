#pragma once

#include "providers/run.h"
#include "restore_points/restore_points.h"

namespace runs {

// Lists what the task has changed in its folder or work copy since its restore point.
restore_points::Changes list_changes(const std::filesystem::path& profile, const Json& task,
                                     std::stop_token stop = {});

// Adds the run's changes to its task. If there are any and the run has an answer, also runs the task's test
// command and adds the result. If the run is stopped during this, the changes are listed later: after the
// run, or after the next start of the app.
void record_changes(providers::Run& run, bool has_answer, const std::stop_token& app_stop);

// Deletes the run's work copy if it has no changes to apply. Call after the task has been saved: until then,
// the copy may be all that is left of the run's work.
void remove_unchanged_copy(const Json& task);

// Migration: marks the work copies of interrupted runs for another check. Earlier versions deleted a copy
// before the task was saved. If the app was killed then, part of the copy remained, and the agent seemed to
// have deleted the rest.
void mark_doubtful_copies(store::Connection& db);

// Task member: when the changes were listed of a run that ended with the app. The time of its end is unknown.
inline constexpr const char* changes_listed_at = "changesNotedAt";

// Lists the changes of runs that ended before this was done. Throws if the workspace can't be read or
// written; the next call continues.
void record_missing_changes(store::Profile& profile, const std::stop_token& stop = {});

}  // namespace runs
