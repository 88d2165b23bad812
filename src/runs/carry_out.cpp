#include "runs/carry_out.h"

#include "runs/after_run.h"
#include "runs/changes.h"
#include "runs/finish.h"
#include "runs/traces.h"

namespace runs {

namespace {

// Whether the task's end is in the workspace. Its agent, conversation and folder are free for others when
// this returns.
bool run_to_end(store::Profile& profile, const Means& means, Json& task, store::ActiveWork::Entry work) {
    providers::Run run{profile, std::move(task), std::move(work)};
    const ApprovalReminder reminder{profile, run.task(), means.is_waiting, 3 * means.second};
    const Outcome outcome = take_turns(run, means.take_turn, means.second);
    note_changes(run, outcome.turn.has_value());
    const bool is_saved = finish(run, outcome);
    if (is_saved) leave_traces(profile, run.task(), outcome.turn.has_value());
    task = std::move(run.task());
    return is_saved;
}

}  // namespace

void carry_out(store::Profile& profile, Queue& queue, const Means& means, Json task,
               store::ActiveWork::Entry work) {
    const bool is_saved = run_to_end(profile, means, task, std::move(work));
    if (is_saved) take_after_run_steps({profile, queue, task});
    profile.events("quarn:task-progress",
                   {{"id", base::member(task, "id")},
                    {"status", is_saved ? base::member(task, "status") : "save-failed"}});
    queue.start_next();
}

}  // namespace runs
