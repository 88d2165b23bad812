#pragma once

#include "runs/notification.h"
#include "runs/queue.h"
#include "runs/turns.h"

namespace runs {

// The functions and settings with which tasks are run.
struct ExecutionOptions {
    RunTurn run_turn;
    ApprovalReminder::OpenApprovals open_approvals;  // ids of what waits for the user's approval
    std::chrono::milliseconds wait_unit{1000};
};

// Runs a started task to its end, takes all steps that follow, and starts the next tasks. Never throws.
void execute_task(store::Profile& profile, Queue& queue, const ExecutionOptions& options, Json task,
                  store::ActiveWork::Entry work);

}  // namespace runs
