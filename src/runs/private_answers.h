#pragma once

#include "store/workspace.h"

namespace runs {

// Whether a task's answer stays in its chat (store/private_answers.h): its agent was given GitHub data or has
// read mail, or it was told a private answer.
bool knows_private(store::Connection& db, const Json& task);
void note_privacy(store::Workspace& workspace, Json& task);

// Whether the request itself comes from an agent that had been told such things.
bool is_told_in_private(store::Connection& db, const Json& task);

}  // namespace runs
