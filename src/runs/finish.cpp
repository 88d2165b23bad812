#include "runs/finish.h"

#include <fmt/format.h>
#include <optional>

#include "base/failure.h"
#include "base/localize.h"
#include "base/redact.h"
#include "base/text.h"
#include "base/time.h"
#include "providers/activity.h"
#include "providers/agent_programs.h"
#include "runs/after_run.h"
#include "runs/new_status.h"
#include "runs/private_answers.h"
#include "runs/queue.h"
#include "runs/request_text.h"
#include "runs/run_artifacts.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/chats/organization.h"
#include "store/page/run_lists.h"
#include "store/private_answers.h"
#include "store/records.h"
#include "store/settings.h"
#include "store/task_members.h"
#include "store/task_states.h"

namespace runs {

namespace {

using store::Connection;
using store::Table;

constexpr std::size_t max_summary_length = 6000;

void save_summary(Connection& db, const Json& task, const std::string& conversation) {
    const std::string_view summary = base::trim(base::text(task, "output"));
    if (summary.empty() || !base::text_equals(task, "status", "completed")) return;
    const store::Record header = store::load_header(db, conversation);
    const std::string language = store::interface_language(db);
    const std::string title = base::collapse_spaces(base::without_credentials(
        store::shown_title(header ? *header : Json(), *store::load_organization(db, conversation),
                           "Conversation"),
        language));
    const std::string_view project = base::text(task, "projectId");
    const std::string clean = base::without_credentials(summary, language);
    const std::string_view shortened = base::first_characters(clean, max_summary_length);
    Json note = {{"id", "summary-" + conversation},
                 {"kind", "conversation-summary"},
                 {"generated", true},
                 {"text", "Summary of “" + title + "”:\n" + std::string{shortened}},
                 {"title", title},
                 {"scope", project.empty() ? "shared" : "project"},
                 {"projectId", project},
                 {"sources", {conversation}},
                 {"agentId", base::member(task, "agentId")},
                 {"accountId", base::member(task, "accountId")},
                 {"model", base::member(task, "model")},
                 {"messageCount", base::member(task, "summaryUpTo")},
                 {"createdAt", base::now_seconds()}};
    store::mark_if_private(note, task);
    store::force_save_record(db, Table::memory, note);
}

void append_answer(Connection& db, const Json& task) {
    const auto [text, notes] = split_answer(task);
    Json metadata = {{"accountId", base::member(task, "accountId")},
                     {"model", base::member(task, "model")},
                     {"taskId", base::member(task, "id")}};
    if (base::flag(task, store::task::continued)) metadata[store::task::continued] = true;
    if (!notes.empty()) metadata["notes"] = remove_markers(notes);
    store::mark_if_private(metadata, task);
    if (const Json& attempts = base::array(task, store::task::attempts); !attempts.empty())
        metadata[store::task::attempts] = store::shown_attempts(attempts);
    store::append_message(db, base::text(task, "conversationId"), "assistant", remove_markers(text),
                          metadata);
}

// Returns the answer. If the run reached the limit of browser steps, adds an explanation for the user, and
// the last steps for the next run.
std::string final_answer(const Json& task, const std::string& answer) {
    if (base::integer(task, "browserStopped") == 0) return answer;
    constexpr std::size_t max_steps = 15, max_step_length = 200;
    const Json& account = base::member(task, store::task::account);
    const auto* const program = providers::find_agent_program(base::text(account, "method"));
    const int max_browser_steps = program ? program->max_browser_steps : 0;
    const std::string_view language = language_code(task);
    std::vector<std::string> steps;
    for (const Json& step : providers::stored_steps(task)) {
        const std::string_view text = base::text(step, "text");
        if (!base::trim(text).empty()) steps.emplace_back(base::first_characters(text, max_step_length));
    }
    if (steps.size() > max_steps) steps.erase(steps.begin(), steps.end() - max_steps);
    const std::string_view answer_text = base::trim(answer);
    return fmt::format("{}{}{}\n\n{}\n- {}\n\n[[tavrel:continue]]", answer_text,
                       answer_text.empty() ? "" : "\n\n",
                       base::localize_text(language, "browser-stopped", {std::to_string(max_browser_steps)}),
                       base::localize_text(language, "browser-last-steps"), base::join(steps, "\n- "));
}

// Removes members from a task that is too large to be saved. The answer stays, and the chat still has the
// messages.
void shrink_task(Json& task) {
    constexpr std::size_t max_bytes = 15 << 20;
    for (const char* const name :
         {store::task::last_answer, store::task::messages, store::task::earlier_messages, "activity"}) {
        if (base::serialize_json(task).size() <= max_bytes) return;
        task.erase(name);
    }
}

}  // namespace

void save_finished_run(Connection& db, const Json& task, bool has_answer) {
    std::optional<store::Savepoint> savepoint;
    base::or_fail("Cannot save finished run", [&] { savepoint.emplace(db, "finished_run"); });
    if (has_answer) {
        if (const auto summarized = base::optional_text(task, "memorySummary")) {
            save_summary(db, task, *summarized);
        } else {
            append_answer(db, task);
        }
        store::save_record(db, Table::model_usage,
                           {{"id", base::member(task, "id")},
                            {"usage", base::member(task, "usage")},
                            {"estimatedCost", nullptr}});
    }
    save_new_status(db, task);
    store::save_record(db, Table::agent_runs, task);
    base::or_fail("Cannot finish saving run", [&] { savepoint->release(); });
}

std::string_view shown_answer(const Json& task) {
    return split_answer(task).text;
}

void finish(providers::Run& run, const Outcome& outcome) {
    Json& task = run.task();
    const std::string reason = run.stop_reason();
    const bool app_ends = reason == app_exit;  // not a deliberate stop
    if (run.is_stopped() && !app_ends) {
        task["stoppedBy"] = reason.empty() ? "user" : reason;
        task["status"] = "cancelled";
    } else if (outcome.turn) {
        task["status"] = "completed";
    } else if (app_ends) {
        task["status"] = "interrupted";
    } else {
        task["status"] = "failed";
        task["failureKind"] = outcome.cause.kind;
    }
    if (outcome.turn) {
        task["output"] = final_answer(task, outcome.turn->answer);
        task["usage"] = outcome.turn->usage;
        task.erase(store::task::partial_answer);
    } else {
        task["error"] = app_ends ? store::interrupted_run_failure : outcome.failure;
        if (!run.answer().empty()) task[store::task::partial_answer] = run.answer();
    }
    mark_private_answer(run.profile().workspace, task);
    task["finishedAt"] = base::now_seconds();
    shrink_task(task);
}

SaveResult try_save_run(providers::Run& run, bool has_answer) {
    const auto save = [&](const Json& task, bool with_answer) {
        try {
            const auto db = run.profile().workspace.lock();
            store::Savepoint savepoint{*db, "end_of_run"};
            save_finished_run(*db, task, with_answer);
            if (with_answer) record_next_part(*db, task);
            savepoint.release();
            return true;
        } catch (const std::exception&) {
            return false;
        }
    };
    if (save(run.task(), has_answer)) return SaveResult::all;
    Json without_answer = run.task();
    if (has_answer) without_answer.update({{"status", "failed"}, {"error", save_failed_message}});
    if (!save(without_answer, false)) return SaveResult::none;
    // The workspace may have become writable between the two attempts.
    if (!has_answer || save(run.task(), true)) return SaveResult::all;
    run.task() = std::move(without_answer);
    return SaveResult::task_only;
}

}  // namespace runs
