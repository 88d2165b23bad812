#pragma once

#include "runs/preparation_steps.h"

namespace skills {

// Add what the user has assigned to the agent: reviewed texts, reviewed packages, and skills of the library.
void add_reviewed_texts(runs::Preparation& preparation);
void add_packages(runs::Preparation& preparation);
void add_built_ins(runs::Preparation& preparation);

}  // namespace skills
