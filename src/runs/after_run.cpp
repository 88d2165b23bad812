#include "runs/after_run.h"

#include "base/failure.h"
#include "base/localize.h"
#include "base/text.h"
#include "runs/continuation.h"
#include "runs/notes.h"
#include "runs/notification.h"
#include "runs/preparation.h"
#include "runs/request_text.h"
#include "runs/review.h"
#include "runs/settings_rows.h"
#include "runs/summary.h"
#include "runs/title.h"
#include "store/records.h"
#include "store/settings.h"

namespace runs {

namespace {

using store::Table;

std::span<const AfterRunStep> steps;

void execute(const AfterRunStep& step, FinishedRun& run) {
    try {
        step.execute(run);
    } catch (const std::exception& failure) {
        if (step.failure)
            post_note(run.profile, run.task, base::replace_all(step.failure, "{0}", failure.what()));
    }
}

std::string next_part_row(const Json& task) {
    return std::string{next_part_prefix}.append(base::text(task, "id"));
}

// Deletes what record_next_part() has saved, even if the next part was refused.
void delete_next_part_record(FinishedRun& run) {
    if (!read_continuation(run.task)) return;
    store::delete_record(*run.profile.workspace.lock(), Table::settings, next_part_row(run.task));
}

void continue_interrupted_answer(store::Profile& profile, Queue& queue, const std::string& row) {
    Json task;
    {
        const auto db = profile.workspace.lock();
        const store::Record next_part = store::load_record(*db, Table::settings, row);
        const store::Record stored =
            store::load_record(*db, Table::tasks, row.substr(next_part_prefix.size()));
        if (!next_part || !stored || base::flag(*next_part, "restored"))
            return store::delete_record(*db, Table::settings, row);
        task = *stored;
    }
    FinishedRun run{profile, queue, task};
    for (const AfterRunStep& step : steps)
        if (step.also_after_kill) execute(step, run);
    store::delete_record(*profile.workspace.lock(), Table::settings, row);
    profile.events("quarn:task-progress",
                   {{"id", base::member(task, "id")}, {"status", base::member(task, "status")}});
    queue.start_next();  // others may have waited for the complete answer
}

std::string localize(const FinishedRun& run, const char* text, const std::vector<std::string>& names = {}) {
    const auto db = run.profile.workspace.lock();
    return base::localize_text(store::interface_language(*db), text, names);
}

// Tells the user that the answer is unfinished. Whether the agent continues is up to them. `why` is the key
// of a localized text.
void report_unfinished(FinishedRun& run, const char* why) {
    post_note(run.profile, run.task, base::localize_text(language_code(run.task), why),
              {{"continued", true}});
    announce_user_needed(run.profile, run.task, why);
    run.is_user_notified = true;
}

}  // namespace

void set_chat_title(FinishedRun& run) {
    if (!base::text_equals(run.task, "status", "completed")) return;
    const auto db = run.profile.workspace.lock();
    title_conversation(*db, base::text(run.task, "conversationId"), original_request(run.task));
}

void report_ended_programs(FinishedRun& run) {
    const std::vector<std::string> leftover = base::texts(run.task, "leftRunning");
    if (!leftover.empty())
        post_note(run.profile, run.task, localize(run, "left-running", {base::join(leftover, ", ")}));
    const std::vector<std::string> servers = base::texts(run.task, "leftServers");
    if (!servers.empty())
        post_note(run.profile, run.task, localize(run, "left-servers", {base::join(servers, ", ")}));
}

void report_disabled_files(FinishedRun& run) {
    constexpr std::size_t max_names = 10;
    std::vector<std::string> files = base::texts(run.task, "switchedOff");
    if (files.size() > max_names) {
        files.resize(max_names);
        files.emplace_back("…");
    }
    if (!files.empty())
        post_note(run.profile, run.task, localize(run, "switched-off", {base::join(files, ", ")}));
}

void ask_advisor(FinishedRun& run) {
    start_review(run.profile, run.task);
}

void refresh_summary(FinishedRun& run) {
    update_summary(run.profile, run.task, SummaryTrigger::finished_run);
}

void start_continuation(FinishedRun& run) {
    const Json& task = run.task;
    if (!run.next_run.empty() || !read_continuation(task))
        return;  // another step has already prepared the next run
    const std::optional<Request> request = next_request(task);
    if (!request) {
        const bool is_stuck = repeats_problem(base::text(task, "prompt"), base::text(task, "output"));
        return report_unfinished(run, is_stuck ? "continue-stuck" : "continue-enough");
    }
    const Json next = prepare_next_part(*run.profile.workspace.lock(), run, *request);
    continue_with(run, next);
}

Json prepare_next_part(store::Connection& db, const FinishedRun& run, const Request& request) {
    store::Savepoint savepoint{db, "next_part"};
    Json next = prepare(db, run.profile.folder, request);
    store::delete_record(db, Table::settings, next_part_row(run.task));
    savepoint.release();
    return next;
}

void continue_with(FinishedRun& run, const Json& next) {
    run.next_run = base::text(next, "id");
    run.is_continued = base::text_equals(next, "status", "queued");
    if (run.is_continued) run.queue.start_next();
}

void notify_user(FinishedRun& run) {
    if (run.is_continued || run.is_user_notified) return;
    run.next_run.empty() ? announce_end(run.profile, run.task)
                         : announce_approval_request(run.profile, run.task);
}

void record_next_part(store::Connection& db, const Json& task) {
    // A workflow that was interrupted by the end of the app starts nothing more.
    if (!read_continuation(task) || !base::text(task, "workflowRunId").empty()) return;
    store::save_record(db, Table::settings, {{"id", next_part_row(task)}, {"kind", "next-part"}});
}

std::function<void(const std::stop_token&)> continue_interrupted_answers(store::Profile& profile,
                                                                         Queue& queue) {
    return [&profile, &queue,
            stale_rows = store::find_ids(*profile.workspace.lock(), Table::settings,
                                         {.id_prefix = next_part_prefix})](const std::stop_token& stop) {
        for (const std::string& row : stale_rows) {
            if (stop.stop_requested()) return;
            try {
                continue_interrupted_answer(profile, queue, row);
            } catch (const std::exception&) {
                // The record stays for the next start.
            }
        }
    };
}

void set_after_run_steps(std::span<const AfterRunStep> all) {
    steps = all;
}

void execute_after_run_steps(FinishedRun run) {
    for (const AfterRunStep& step : steps)
        execute(step, run);
    execute({delete_next_part_record}, run);
}

void execute_steps_without_run(FinishedRun run) {
    for (const AfterRunStep& step : steps)
        if (step.even_without_run) execute(step, run);
}

}  // namespace runs
