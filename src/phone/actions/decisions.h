#pragma once

#include "phone/request.h"

// The user's decisions on what waits for approval. The requests have {approve, shown}, where `shown`
// identifies what the user saw (views/approvals.h).
namespace phone {

Json decide_run(Computer& computer, const Request& request);   // {taskId}
Json decide_post(Computer& computer, const Request& request);  // {postId}

}  // namespace phone
