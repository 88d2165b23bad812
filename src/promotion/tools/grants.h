#pragma once

#include "runs/preparation_steps.h"

namespace media_tools {

// Determines which projects, copies and cloud folders the run may use, if its agent does promotion. This
// doesn't change during the run.
void grant_media(runs::Preparation& preparation);

}  // namespace media_tools
