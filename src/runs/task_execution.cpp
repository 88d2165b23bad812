#include "runs/task_execution.h"

#include "base/background.h"
#include "runs/after_run.h"
#include "runs/changes.h"
#include "runs/finish.h"
#include "runs/private_answers.h"
#include "runs/run_artifacts.h"
#include "runs/unsaved_runs.h"
#include "tools/approvals.h"

namespace runs {

namespace {

// Saves the end of the run. If that fails, keeps it in a file and tries again until it succeeds or the app
// ends.
SaveResult save_with_retries(providers::Run& run, Queue& queue, bool has_answer,
                             std::chrono::milliseconds wait_unit) {
    SaveResult saved = try_save_run(run, has_answer);
    if (saved != SaveResult::none) return saved;
    const std::filesystem::path& profile = run.profile().folder;
    store_unsaved_run(profile, run.task());
    run.emit({{"status", "save-failed"}, {"error", save_failed_message}});
    for (auto pause = wait_unit; saved == SaveResult::none && base::wait(pause, queue.stop_token());
         pause = std::min(2 * pause, 60 * wait_unit))
        saved = try_save_run(run, has_answer);
    if (saved != SaveResult::none) delete_unsaved_run(profile, run.id());
    return saved;
}

// Runs the task to its end and returns how much of it was saved. Afterwards its agent, conversation and
// folder are free for other tasks.
SaveResult run_to_end(store::Profile& profile, Queue& queue, const ExecutionOptions& options, Json& task,
                      store::ActiveWork::Entry work, std::vector<std::function<void()>>& deferred) {
    providers::Run run{profile, std::move(task), std::move(work)};
    const ApprovalReminder reminder{profile, run.task(), options.open_approvals, 3 * options.wait_unit};
    mark_private_answer(profile.workspace, run.task());  // now, since a crash may leave a partial answer
    const Outcome outcome = run_turns(run, options.run_turn, options.wait_unit);
    tools::delete_requests(profile.folder, run.id());
    const bool has_answer = outcome.turn.has_value();
    record_changes(run, has_answer, queue.stop_token());
    finish(run, outcome);
    const SaveResult saved = save_with_retries(run, queue, has_answer, options.wait_unit);
    if (saved == SaveResult::all) {
        remove_unchanged_copy(run.task());
        save_run_artifacts(profile, run.task(), has_answer);
    }
    task = std::move(run.task());
    deferred = run.take_deferred();
    return saved;
}

}  // namespace

void execute_task(store::Profile& profile, Queue& queue, const ExecutionOptions& options, Json task,
                  store::ActiveWork::Entry work) {
    std::vector<std::function<void()>> deferred;
    const SaveResult saved = run_to_end(profile, queue, options, task, std::move(work), deferred);
    if (saved == SaveResult::all) execute_after_run_steps({profile, queue, task});
    if (saved == SaveResult::task_only) execute_steps_without_run({profile, queue, task});
    profile.events("quarn:task-progress",
                   {{"id", base::member(task, "id")},
                    {"status", saved == SaveResult::all ? base::member(task, "status") : "save-failed"}});
    queue.start_next();
    for (const auto& each : deferred)
        each();
}

}  // namespace runs
