#pragma once

#include "store/workspace.h"

namespace runs {

// Whether the answer of a task must stay in its chat (store/private_answers.h): its agent received GitHub
// data, has read mail, or was told a private answer.
bool is_answer_private(store::Connection& db, const Json& task);
void mark_private_answer(store::Workspace& workspace, Json& task);

// Whether the request comes from an agent that knows private data.
bool is_request_private(store::Connection& db, const Json& task);

}  // namespace runs
