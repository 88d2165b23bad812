#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/json.h"
#include "restore_points/restore_points.h"

// Descriptions of a run's progress, for another account or a later run that continues its work.
namespace runs {

// Returns what the run has changed so far in its folder or work copy, empty if that is unknown. Reads many
// files, so it must not be called while the workspace is locked.
std::vector<restore_points::Change> changed_files(const std::filesystem::path& profile, const Json& task);

// Returns a text for another account that takes over the run: what is done, what is left and which files were
// changed.
std::string handoff_text(const Json& task, const std::vector<restore_points::Change>& changed);

// Like handoff_text(), but for the same account after a wait, or for a later run.
std::string progress_text(const Json& task, const std::vector<restore_points::Change>& changed);

// Returns what the chat shows instead of an answer if a run was stopped or failed. Empty if it had no result.
std::string unfinished_answer(const Json& task);

}  // namespace runs
