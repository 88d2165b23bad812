#pragma once

#include "runs/preparation_steps.h"

namespace media_tools {

// Settles for good which projects, copies and cloud folders the run may touch, when its agent does promotion.
void add_media(runs::Preparation& preparation);

}  // namespace media_tools
