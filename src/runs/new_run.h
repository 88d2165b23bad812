#pragma once

#include "runs/preparation.h"
#include "runs/queue.h"

namespace runs {

// A message that the person sends, with what they chose for it.
struct NewRun {
    Request request;
    std::string language;       // of the interface
    std::string continue_from;  // the task whose work goes on
    std::string again = {};     // the task that is tried once more
    bool quick = false;         // answered without tools when it begins the conversation
};

// Hands the message to the agent where it works in this conversation already; else prepares a run, which
// starts at once where the agent's rights allow it. Gives the task; `steered` tells the first case. Leaves
// nothing behind when it refuses.
Json create_run(store::Profile& profile, Queue& queue, const NewRun& run);

}  // namespace runs
