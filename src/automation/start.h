#pragma once

#include <optional>
#include <stop_token>
#include <string>

#include "accounts/run_figures.h"
#include "automation/due.h"
#include "runs/after_run.h"
#include "store/profile.h"

// Starts a schedule in two steps. begin_start() records the start, so that the schedule isn't due again, and
// sets `dispatchId` while it is in progress. complete_start() gathers the context and stores the task
// together with the end of the start. If the app ends in between, the recorded start is reverted when the app
// is opened again.
namespace automation {

enum class StartTrigger { due, user_request };

struct Start {
    Json schedule;  // as recorded by begin_start()
    Moment moment;
    StartTrigger trigger = StartTrigger::due;
    store::Record agent;
    bool is_retry = false;
};

LastTasks load_last_tasks(store::Connection& db, const Moment& moment);

// Returns nullopt if the schedule has changed since it was read or its last task isn't finished. A failure is
// also stored in the record. Read `runs` before locking the workspace.
std::optional<Start> begin_start(store::Connection& db, const accounts::AllRuns& runs, const Json& schedule,
                                 const Moment& moment, StartTrigger trigger);

// Gathers the context for the agent and creates its task. Waits for the network. Returns null if no task is
// needed or the schedule has changed meanwhile. A failure is also stored in the record.
Json complete_start(store::Profile& profile, Start start, const std::stop_token& stop);

// Starts the next part of a report that comes in several parts, each from a run of its own. The schedule
// counts as active until the last one has ended.
void continue_report(runs::FinishedRun& finished);

// Reverts starts that the end of the app has cut off, so that they are due again. Called when the workspace
// is opened.
void revert_interrupted_starts(store::Connection& db);

}  // namespace automation
