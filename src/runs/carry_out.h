#pragma once

#include "runs/notification.h"
#include "runs/queue.h"
#include "runs/turns.h"

namespace runs {

// With what a task is carried out.
struct Means {
    TakeTurn take_turn;                      // one turn of its agent or service
    ApprovalReminder::Questions questions;   // what the run waits for the person's approval of
    std::chrono::milliseconds second{1000};  // by which waits are counted
};

// Takes a started task to its end and does all that follows from it, then lets the queue go on. Never fails.
void carry_out(store::Profile& profile, Queue& queue, const Means& means, Json task,
               store::ActiveWork::Entry work);

}  // namespace runs
