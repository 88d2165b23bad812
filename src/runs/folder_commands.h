#pragma once

#include <filesystem>
#include <string>

#include "store/profile.h"

// What the person does with the folder after a run in it: take over what the run did in its copy, or put the
// folder back. Each returns the task's new record.
namespace runs {

// Applies the changes of the run's work copy to the folder, or discards them.
Json merge_run(store::Profile& profile, const std::string& id, bool apply);

// What else goes with that, because somebody has changed it since: {count, files, authors}, the first names
// of them, and who has committed which.
Json preview_revert(store::Profile& profile, const std::string& id, bool undo);

// Puts the folder back as it was before the run's changes, or undoes that.
Json revert_run(store::Profile& profile, const std::string& id, bool undo);

}  // namespace runs
