#include "runs/carry_out.h"

#include "base/background.h"
#include "runs/after_run.h"
#include "runs/changes.h"
#include "runs/finish.h"
#include "runs/kept_runs.h"
#include "runs/private_answers.h"
#include "runs/traces.h"
#include "tools/approvals.h"

namespace runs {

namespace {

// Saves the end of the run. If that fails, keeps it in a file and tries again until it succeeds or the app
// ends.
Saved save_at_last(providers::Run& run, Queue& queue, bool has_answer, std::chrono::milliseconds second) {
    Saved saved = save_end(run, has_answer);
    if (saved != Saved::nothing) return saved;
    const std::filesystem::path& profile = run.profile().folder;
    keep_run(profile, run.task());
    run.emit({{"status", "save-failed"}, {"error", not_saved}});
    for (auto pause = second; saved == Saved::nothing && base::wait(pause, queue.end());
         pause = std::min(2 * pause, 60 * second))
        saved = save_end(run, has_answer);
    if (saved != Saved::nothing) forget_kept_run(profile, run.id());
    return saved;
}

// Runs the task to its end and returns how much of it was saved. Afterwards its agent, conversation and
// folder are free for other tasks.
Saved run_to_end(store::Profile& profile, Queue& queue, const Means& means, Json& task,
                 store::ActiveWork::Entry work, std::vector<std::function<void()>>& later) {
    providers::Run run{profile, std::move(task), std::move(work)};
    const ApprovalReminder reminder{profile, run.task(), means.questions, 3 * means.second};
    note_privacy(profile.workspace, run.task());  // now, since a crash may leave a partial answer
    const Outcome outcome = take_turns(run, means.take_turn, means.second);
    tools::forget_requests(profile.folder, run.id());
    const bool has_answer = outcome.turn.has_value();
    note_changes(run, has_answer, queue.end());
    finish(run, outcome);
    const Saved saved = save_at_last(run, queue, has_answer, means.second);
    if (saved == Saved::all) {
        remove_unchanged_copy(run.task());
        leave_traces(profile, run.task(), has_answer);
    }
    task = std::move(run.task());
    later = run.take_later();
    return saved;
}

}  // namespace

void carry_out(store::Profile& profile, Queue& queue, const Means& means, Json task,
               store::ActiveWork::Entry work) {
    std::vector<std::function<void()>> later;
    const Saved saved = run_to_end(profile, queue, means, task, std::move(work), later);
    if (saved == Saved::all) take_after_run_steps({profile, queue, task});
    if (saved == Saved::record) take_steps_without_run({profile, queue, task});
    profile.events("quarn:task-progress",
                   {{"id", base::member(task, "id")},
                    {"status", saved == Saved::all ? base::member(task, "status") : "save-failed"}});
    queue.start_next();
    for (const auto& each : later)
        each();
}

}  // namespace runs
