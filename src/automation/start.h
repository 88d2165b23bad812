#pragma once

#include <optional>
#include <stop_token>
#include <string>

#include "accounts/run_figures.h"
#include "automation/due.h"
#include "runs/after_run.h"
#include "store/profile.h"

// The start of a schedule. It is noted in the schedule's record before anything is gathered for it, so that
// it is not due again, and that record tells with `dispatchId` that it is under way. The task and the end of
// the start are stored together. What the end of the app cuts off is taken back at the next start of the app.
namespace automation {

enum class Occasion { due, wish };  // the person's wish

struct Start {
    Json schedule;  // as it was noted
    Moment moment;
    Occasion occasion = Occasion::due;
    store::Record agent;
    bool is_retry = false;
};

LastTasks load_last_tasks(store::Connection& db, const Moment& moment);

// Nothing where the schedule was changed since it was read, or its last task is not done yet. A failure
// stands in the record, too. `runs` were read before the lock.
std::optional<Start> note_start(store::Connection& db, const accounts::AllRuns& runs, const Json& schedule,
                                const Moment& moment, Occasion occasion);

// Gathers what the agent is told and prepares its task; waits for the network. Null where no task is needed,
// or where the schedule was changed meanwhile. A failure stands in the record, too.
Json carry_out_start(store::Profile& profile, Start start, const std::stop_token& stop);

// A report may come in parts, each from a run of its own. The next one starts as the first did, and the
// schedule is at work until the last has ended.
void go_on_with_report(runs::Finished& finished);

// At the opening of the workspace: starts that were cut off count as not made.
void take_back_starts(store::Connection& db);

}  // namespace automation
