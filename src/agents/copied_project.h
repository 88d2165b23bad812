#pragma once

#include "runs/after_run.h"

namespace agents {

// A step after a run whose agent has copied a project of the person into its folder: the record of the
// project that it works on says from where (`sourceFolder`).
void note_copied_project(runs::Finished& run);

}  // namespace agents
