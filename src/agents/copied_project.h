#pragma once

#include "runs/after_run.h"

namespace agents {

// Step after a run: if its agent has copied a project of the user into its work folder, saves the path of the
// original in the record of the current project (`sourceFolder`).
void record_copied_project(runs::FinishedRun& run);

}  // namespace agents
