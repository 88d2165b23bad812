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

void take(const AfterRunStep& step, Finished& run) {
    try {
        step.take(run);
    } catch (const std::exception& failure) {
        if (step.failure)
            post_note(run.profile, run.task, base::replace_all(step.failure, "{0}", failure.what()));
    }
}

std::string next_part_row(const Json& task) {
    return std::string{next_part_rows}.append(base::text(task, "id"));
}

// Deletes the note of note_next_part(), even if the next part was refused.
void forget_next_part(Finished& run) {
    if (!read_follow_up(run.task)) return;
    store::delete_record(*run.profile.workspace.lock(), Table::settings, next_part_row(run.task));
}

void take_left(store::Profile& profile, Queue& queue, const std::string& row) {
    Json task;
    {
        const auto db = profile.workspace.lock();
        const store::Record note = store::load_record(*db, Table::settings, row);
        const store::Record stored = store::load_record(*db, Table::tasks, row.substr(next_part_rows.size()));
        if (!note || !stored || base::flag(*note, "restored"))
            return store::delete_record(*db, Table::settings, row);
        task = *stored;
    }
    Finished run{profile, queue, task};
    for (const AfterRunStep& step : steps)
        if (step.also_after_kill) take(step, run);
    store::delete_record(*profile.workspace.lock(), Table::settings, row);
    profile.events("quarn:task-progress",
                   {{"id", base::member(task, "id")}, {"status", base::member(task, "status")}});
    queue.start_next();  // others may have waited for the complete answer
}

std::string say(const Finished& run, const char* text, const std::vector<std::string>& names = {}) {
    const auto db = run.profile.workspace.lock();
    return base::localize_text(store::interface_language(*db), text, names);
}

// Tells the user that the answer is unfinished. Whether the agent continues is up to them. `why` is the key
// of a localized text.
void leave_unfinished(Finished& run, const char* why) {
    post_note(run.profile, run.task, base::localize_text(language_code(run.task), why),
              {{"continued", true}});
    announce_need(run.profile, run.task, why);
    run.is_told = true;
}

}  // namespace

void give_title(Finished& run) {
    if (!base::is_text(run.task, "status", "completed")) return;
    const auto db = run.profile.workspace.lock();
    title_conversation(*db, base::text(run.task, "conversationId"), original_request(run.task));
}

void tell_what_was_ended(Finished& run) {
    const std::vector<std::string> left = base::texts(run.task, "leftRunning");
    if (!left.empty()) post_note(run.profile, run.task, say(run, "left-running", {base::join(left, ", ")}));
    const std::vector<std::string> servers = base::texts(run.task, "leftServers");
    if (!servers.empty())
        post_note(run.profile, run.task, say(run, "left-servers", {base::join(servers, ", ")}));
}

void tell_what_was_switched_off(Finished& run) {
    constexpr std::size_t most_named = 10;
    std::vector<std::string> files = base::texts(run.task, "switchedOff");
    if (files.size() > most_named) {
        files.resize(most_named);
        files.emplace_back("…");
    }
    if (!files.empty()) post_note(run.profile, run.task, say(run, "switched-off", {base::join(files, ", ")}));
}

void ask_advisor(Finished& run) {
    start_review(run.profile, run.task);
}

void bring_summary_up_to_date(Finished& run) {
    update_summary(run.profile, run.task, Occasion::finished_run);
}

void do_what_the_answer_asks(Finished& run) {
    const Json& task = run.task;
    if (!run.next.empty() || !read_follow_up(task)) return;  // another step has already prepared the next run
    const std::optional<Request> request = next_request(task);
    if (!request) {
        const bool is_stuck = reports_same_obstacle(base::text(task, "prompt"), base::text(task, "output"));
        return leave_unfinished(run, is_stuck ? "continue-stuck" : "continue-enough");
    }
    const Json next = prepare_next_part(*run.profile.workspace.lock(), run, *request);
    go_on_with(run, next);
}

Json prepare_next_part(store::Connection& db, const Finished& run, const Request& request) {
    store::Savepoint savepoint{db, "next_part"};
    Json next = prepare(db, run.profile.folder, request);
    store::delete_record(db, Table::settings, next_part_row(run.task));
    savepoint.release();
    return next;
}

void go_on_with(Finished& run, const Json& next) {
    run.next = base::text(next, "id");
    run.is_followed = base::is_text(next, "status", "queued");
    if (run.is_followed) run.queue.start_next();
}

void tell_the_person(Finished& run) {
    if (run.is_followed || run.is_told) return;
    run.next.empty() ? announce_end(run.profile, run.task) : announce_question(run.profile, run.task);
}

void note_next_part(store::Connection& db, const Json& task) {
    // A workflow that was interrupted by the end of the app starts nothing more.
    if (!read_follow_up(task) || !base::text(task, "workflowRunId").empty()) return;
    store::save_record(db, Table::settings, {{"id", next_part_row(task)}, {"kind", "next-part"}});
}

std::function<void(const std::stop_token&)> next_parts_left(store::Profile& profile, Queue& queue) {
    return [&profile, &queue,
            left = store::find_ids(*profile.workspace.lock(), Table::settings,
                                   {.id_prefix = next_part_rows})](const std::stop_token& stop) {
        for (const std::string& row : left) {
            if (stop.stop_requested()) return;
            try {
                take_left(profile, queue, row);
            } catch (const std::exception&) {
                // The note stays for the next start.
            }
        }
    };
}

void set_after_run_steps(std::span<const AfterRunStep> all) {
    steps = all;
}

void take_after_run_steps(Finished run) {
    for (const AfterRunStep& step : steps)
        take(step, run);
    take({forget_next_part}, run);
}

void take_steps_without_run(Finished run) {
    for (const AfterRunStep& step : steps)
        if (step.even_without_run) take(step, run);
}

}  // namespace runs
