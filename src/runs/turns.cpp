#include "runs/turns.h"

#include <algorithm>
#include <cctype>
#include <fmt/core.h>

#include "accounts/check.h"
#include "accounts/limits.h"
#include "accounts/methods.h"
#include "accounts/refresh.h"
#include "base/background.h"
#include "base/failure.h"
#include "base/text.h"
#include "base/time.h"
#include "providers/activity.h"
#include "providers/agent_programs.h"
#include "providers/sessions.h"
#include "runs/handoff.h"
#include "runs/next_account.h"
#include "store/page/run_lists.h"
#include "store/records.h"
#include "store/task_members.h"

namespace runs {

namespace {

using providers::Run;
using store::Table;

using DescribeProgress = std::string (*)(const Json& task,
                                         const std::vector<restore_points::Change>& changed);

constexpr int max_waits = 2;
constexpr int first_wait = 20;  // in seconds; the next wait is longer by this time

Outcome try_turn(Run& run, const RunTurn& run_turn) {
    try {
        return {.turn = run_turn(run)};
    } catch (const std::exception& failure) {
        // Any failure after a stop is caused by the stop.
        if (run.is_stopped()) return {.failure = "Run cancelled", .cause = {.kind = "other"}};
        return {.failure = failure.what(), .cause = classify_failure(failure)};
    }
}

// Whether the failure may go away with time or on another account.
bool is_recoverable(const FailureCause& cause) {
    return cause.is_overloaded || cause.is_signed_out || cause.is_limit;
}

// Whether the failed turn has produced anything. That is worth more than another try from the beginning.
bool made_progress(const Run& run, std::size_t activity_before) {
    return !base::trim(run.answer()).empty() ||
           base::array(run.task(), "activity").size() > activity_before ||
           !changed_files(run.profile().folder, run.task()).empty();
}

void start_over(Run& run) {
    run.task()["error"] = nullptr;
    run.truncate_answer();
}

void save_if_possible(Run& run) {
    try {
        run.save();
    } catch (const Failure&) {
        // The next save includes everything.
    }
}

void discard_session(Run& run) {
    providers::delete_session(run.profile(), base::text(run.task(), "conversationId"));
    run.task()["resumedSession"] = nullptr;
    run.task()["noResume"] = true;
    run.task()["resumeRetry"] = true;
    run.truncate_answer();
}

// Keeps the partial answer. Omits the last paragraph if the program only explains there why it stopped.
void save_partial_answer(Run& run, std::string_view failure) {
    constexpr std::size_t max_reason_length = 400;
    const std::string_view answer = base::trim_end(run.answer());
    const std::size_t paragraph = answer.rfind("\n\n");
    const std::size_t begin = paragraph == std::string_view::npos ? 0 : paragraph;
    const std::string_view last = answer.substr(begin);
    if (last.size() <= max_reason_length &&
        (is_recoverable(classify_failure(last)) ||
         failure.find(base::collapse_spaces(last)) != std::string_view::npos))
        run.truncate_answer(begin);
    if (!run.answer().empty()) run.task()[store::task::partial_answer] = run.answer();
}

// Describes the progress in the task, for the account that continues it.
void save_handoff(Run& run, DescribeProgress describe) {
    Json& task = run.task();
    task["handoff"] = describe(task, changed_files(run.profile().folder, task));
}

// Adapts the description of the progress for the same account, which starts again after a wait. Deletes it if
// there is no work that could be repeated. Otherwise adds that the text so far is no longer shown.
void adapt_handoff_for_retry(Json& task) {
    const bool has_worked = std::ranges::any_of(providers::stored_steps(task), [](const Json& step) {
        return step.contains("call") || base::text_equals(step, "kind", "file");
    });
    if (!has_worked && base::array(task, store::task::tried_accounts).empty()) {
        task.erase("handoff");
    } else {
        task["handoff"].get_ref<std::string&>() +=
            "\n\nThe user no longer sees what it wrote: answer in full.";
    }
}

// Starts another attempt and shows which account continues.
void begin_attempt(Run& run, const Json& next) {
    start_over(run);
    run.emit(
        {{store::task::attempts, store::shown_attempts(base::array(run.task(), store::task::attempts))}});
    run.add_activity({next});
    save_if_possible(run);
}

// Whether the plan lacks the credits for this model. The account's other models still work.
bool lacks_credits(const Run& run, std::string_view failure) {
    const Json& account = base::member(run.task(), store::task::account);
    const auto mentions = [&](std::string_view words) {
        return failure.find(words) != std::string_view::npos;
    };
    return !accounts::method_of(account).credits.empty() && !base::flag(run.task(), "creditsRetry") &&
           !run.is_stopped() &&
           (mentions("requires usage credits") ||
            (mentions("usage credits") && mentions("switch to another model")));
}

void switch_model(Run& run) {
    Json& task = run.task();
    const Json account = base::member(task, store::task::account);
    const Json& alias = base::member(account, "alias");
    const std::string& other_model = accounts::method_of(account).credits;
    const std::string_view model = base::text(task, "model");
    const Json next = {{"kind", "switch"},
                       {"text", fmt::format("{} needs usage credits on this plan; continuing with {}",
                                            model.empty() ? "The default model" : model,
                                            std::string(1, static_cast<char>(std::toupper(other_model[0]))) +
                                                other_model.substr(1))},
                       {"at", base::now_seconds()},
                       {"from", {{"alias", alias}, {"model", model}}},
                       {"to", {{"alias", alias}, {"method", account["method"]}, {"model", other_model}}},
                       {"sameProvider", true},
                       {"reason", "credits"}};
    add_attempt(task, next);
    task.update({{"model", other_model}, {"creditsRetry", true}});
    begin_attempt(run, next);
}

// Records the failure in the account as well, where the user also sees it.
void record_account_failure(const Run& run, const FailureCause& cause) {
    const std::string_view account = base::text(run.task(), "accountId");
    try {
        const auto db = run.profile().workspace.lock();
        if (cause.is_signed_out) accounts::mark_sign_in_expired(*db, account);
        if (!cause.is_limit) return;
        accounts::record_limit_reached(*db, account);
        accounts::refresh_in_next_round(*db, account);
    } catch (const Failure&) {
        // The failure of the run tells the user anyway.
    }
}

// Waits before the next try. Returns false if the run was stopped meanwhile. `earlier_text` receives the text
// so far, for restore_answer().
bool wait_for_service(Run& run, int seconds, std::chrono::milliseconds wait_unit, std::string& earlier_text) {
    const Json& account = base::member(run.task(), store::task::account);
    const auto* const program = providers::find_agent_program(base::text(account, "method"));
    const Json entry = {
        {"kind", "wait"},
        {"text", fmt::format("The service is overloaded (not your limit); trying again in {} s", seconds)},
        {"at", base::now_seconds()},
        {"seconds", seconds},
        {"provider", program && !program->method.provider.empty() ? program->method.provider : "anthropic"},
        {"account", base::member(account, "alias")}};
    earlier_text = run.answer();
    start_over(run);
    run.add_activity({entry});
    run.task()[store::task::last_answer] = earlier_text;  // for the next start, in case the app is killed
    save_if_possible(run);
    run.task().erase(store::task::last_answer);

    return base::wait(seconds * wait_unit, run.stop());
}

// Restores the text from before the wait if nothing new has replaced it.
void restore_answer(Run& run, std::string& earlier_text) {
    if (run.answer().empty() && !earlier_text.empty()) run.add_answer(earlier_text);
    earlier_text.clear();
}

// Continues on another account. Returns false if none is left that may do so.
bool switch_account(Run& run, const FailureCause& cause) {
    const char* const reason = cause.is_overloaded ? "overloaded" : cause.is_signed_out ? "sign-in" : "limit";
    try {
        Json task = run.task();
        const auto next = switch_to_next_account(*run.profile().workspace.lock(), task, reason);
        if (!next) {
            if (is_switch_blocked_by_data(*run.profile().workspace.lock(), task))
                run.add_notice("No other account takes over data that was approved for this one");
            return false;
        }
        run.task() = std::move(task);
        begin_attempt(run, *next);
        return true;
    } catch (const std::exception&) {
        return false;  // the original failure tells more
    }
}

}  // namespace

Outcome run_turns(Run& run, const RunTurn& run_turn, std::chrono::milliseconds wait_unit) {
    const std::size_t activity_before = base::array(run.task(), "activity").size();
    Outcome outcome = try_turn(run, run_turn);
    if (!outcome.turn && lacks_credits(run, outcome.failure)) {
        save_partial_answer(run, outcome.failure);
        switch_model(run);
        outcome = try_turn(run, run_turn);
    }
    if (!outcome.turn && base::flag(run.task(), "resumedSession") && !run.is_stopped() &&
        !outcome.cause.is_limit && !made_progress(run, activity_before)) {
        discard_session(run);
        outcome = try_turn(run, run_turn);
    }
    std::string earlier_text;  // the text before the last wait
    for (int waits = 0; !outcome.turn;) {
        restore_answer(run, earlier_text);
        const FailureCause cause = outcome.cause;
        record_account_failure(run, cause);
        run.task().erase("handoff");  // outdated by the last turn
        if (run.is_stopped() || !is_recoverable(cause)) break;

        save_partial_answer(run, outcome.failure);
        const bool will_wait = cause.is_overloaded && waits < max_waits;
        save_handoff(run, will_wait ? progress_text : handoff_text);
        if (will_wait ? !wait_for_service(run, first_wait * ++waits, wait_unit, earlier_text)
                      : !switch_account(run, cause))
            break;
        if (will_wait) adapt_handoff_for_retry(run.task());
        outcome = try_turn(run, run_turn);
    }
    if (outcome.turn) {
        run.task().erase("handoff");
        save_if_possible(run);  // what follows, such as a test of the changes, may take minutes
    } else {
        restore_answer(run, earlier_text);
    }
    return outcome;
}

}  // namespace runs
