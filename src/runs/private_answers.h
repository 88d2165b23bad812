#pragma once

#include "store/workspace.h"

namespace runs {

// Whether the answer of a task must stay in its chat (store/private_answers.h): its agent received GitHub
// data, has read mail, or was told a private answer.
bool knows_private(store::Connection& db, const Json& task);
void note_privacy(store::Workspace& workspace, Json& task);

// Whether the request comes from an agent that knows private data.
bool is_told_in_private(store::Connection& db, const Json& task);

}  // namespace runs
