#pragma once

#include "runs/notification.h"
#include "runs/queue.h"
#include "runs/turns.h"

namespace runs {

// The functions and settings with which tasks are run.
struct Means {
    TakeTurn take_turn;                      // runs one turn of the agent or service
    ApprovalReminder::Questions questions;   // ids of what waits for the user's approval
    std::chrono::milliseconds second{1000};  // unit of all waits
};

// Runs a started task to its end, takes all steps that follow, and starts the next tasks. Never throws.
void carry_out(store::Profile& profile, Queue& queue, const Means& means, Json task,
               store::ActiveWork::Entry work);

}  // namespace runs
