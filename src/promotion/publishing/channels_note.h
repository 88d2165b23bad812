#pragma once

#include "runs/preparation_steps.h"

namespace publishing {

// Tells an agent where it may publish, and how its answer requests posts (answer_posts.h).
void add_channels_note(runs::Preparation& preparation);

}  // namespace publishing
