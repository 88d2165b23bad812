#pragma once

#include "runs/preparation.h"
#include "runs/queue.h"

namespace runs {

// A message that the person sends, with what they chose for it.
struct NewRun {
    Request request;
    bool has_role = false;  // they asked for a role of the routing
    std::vector<std::string> attachments;
    std::string effort;
    std::string language;  // of the interface
    std::vector<std::string> plugins;
    std::string continue_from;  // the task whose work goes on
    bool quick = false;         // answered without tools when it begins the conversation
    bool for_task = false;      // its agent was switched to for this task
    bool continued = false;
};

// Hands the message to the agent where it works in this conversation already; else prepares a run, which
// starts at once where the agent's rights allow it. Gives the task; `steered` tells the first case. Leaves
// nothing behind when it refuses.
Json create_run(store::Profile& profile, Queue& queue, const NewRun& run);

}  // namespace runs
