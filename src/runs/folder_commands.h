#pragma once

#include <filesystem>
#include <string>

#include "store/profile.h"

// Actions of the user after a run: apply the changes from its work copy, or restore the folder. merge_run()
// and revert_run() return the updated task.
namespace runs {

// Applies the changes of the run's work copy to the folder, or discards them.
Json merge_run(store::Profile& profile, const std::string& id, bool apply);

// Returns which later changes by others would be lost as well: {count, files, authors}. `files` has the first
// paths, `authors` tells who has committed which.
Json preview_revert(store::Profile& profile, const std::string& id, bool undo);

// Restores the folder to its state before the run, or undoes that.
Json revert_run(store::Profile& profile, const std::string& id, bool undo);

}  // namespace runs
