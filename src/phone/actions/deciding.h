#pragma once

#include "phone/request.h"

// The person's answers to what waits for them: {approve, shown}, with the mark of what they saw.
namespace phone {

Json decide_run(Computer& computer, const Request& request);   // {taskId}
Json decide_post(Computer& computer, const Request& request);  // {postId}

}  // namespace phone
