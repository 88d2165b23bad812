#pragma once

#include "runs/preparation.h"
#include "runs/queue.h"

namespace runs {

// A message from the user, with the options chosen for it.
struct NewRun {
    Request request;
    std::string language;       // of the interface
    std::string continue_from;  // id of the task to continue
    std::string retry_of = {};  // id of the task to retry
    bool quick = false;         // answer without tools if this is the first message of the conversation
};

// Passes the message to the agent if it is already working in this conversation. Otherwise prepares a run,
// which starts at once if the agent's rights permit it. Returns the task; `steered` marks the first case. A
// refused message leaves nothing behind.
Json create_run(store::Profile& profile, Queue& queue, const NewRun& run);

}  // namespace runs
