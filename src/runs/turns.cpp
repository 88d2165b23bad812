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

using HandOver = std::string (*)(const Json& task, const std::vector<restore_points::Change>& changed);

constexpr int most_waits = 2;
constexpr int first_wait = 20;  // in seconds; the next wait is longer by this time

Outcome take_one(Run& run, const TakeTurn& take_turn) {
    try {
        return {.turn = take_turn(run)};
    } catch (const std::exception& failure) {
        // Any failure after a stop is caused by the stop.
        if (run.is_stopped()) return {.failure = "Run cancelled", .why = {.kind = "other"}};
        return {.failure = failure.what(), .why = why_failed(failure)};
    }
}

// Whether the failure may go away with time or on another account.
bool may_pass(const WhyFailed& why) {
    return why.is_overloaded || why.is_signed_out || why.is_limit;
}

// Whether the failed turn has produced anything. That is worth more than another try from the beginning.
bool made_progress(const Run& run, std::size_t activity_before) {
    return !base::trim(run.answer()).empty() ||
           base::array(run.task(), "activity").size() > activity_before ||
           !changed_files(run.profile().folder, run.task()).empty();
}

void start_over(Run& run) {
    run.task()["error"] = nullptr;
    run.cut_answer();
}

void save_if_possible(Run& run) {
    try {
        run.save();
    } catch (const Failure&) {
        // The next save includes everything.
    }
}

void leave_session(Run& run) {
    providers::forget_session(run.profile(), base::text(run.task(), "conversationId"));
    run.task()["resumedSession"] = nullptr;
    run.task()["noResume"] = true;
    run.task()["resumeRetry"] = true;
    run.cut_answer();
}

// Keeps the partial answer. Omits the last paragraph if the program only explains there why it stopped.
void keep_answer(Run& run, std::string_view failure) {
    constexpr std::size_t longest_reason = 400;
    const std::string_view answer = base::trim_end(run.answer());
    const std::size_t paragraph = answer.rfind("\n\n");
    const std::size_t begin = paragraph == std::string_view::npos ? 0 : paragraph;
    const std::string_view last = answer.substr(begin);
    if (last.size() <= longest_reason &&
        (may_pass(why_failed(last)) || failure.find(base::collapse(last)) != std::string_view::npos))
        run.cut_answer(begin);
    if (!run.answer().empty()) run.task()[store::task::partial_answer] = run.answer();
}

// Describes the progress in the task, for the account that continues it.
void hand_over(Run& run, HandOver describe) {
    Json& task = run.task();
    task["handoff"] = describe(task, changed_files(run.profile().folder, task));
}

// Adapts the description of the progress for the same account, which starts again after a wait. Deletes it if
// there is no work that could be repeated. Otherwise adds that the text so far is no longer shown.
void remind_of_work(Json& task) {
    const bool has_worked = std::ranges::any_of(providers::known_steps(task), [](const Json& step) {
        return step.contains("call") || base::is_text(step, "kind", "file");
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
    const auto says = [&](std::string_view words) { return failure.find(words) != std::string_view::npos; };
    return !accounts::method_of(account).credits.empty() && !base::flag(run.task(), "creditsRetry") &&
           !run.is_stopped() &&
           (says("requires usage credits") || (says("usage credits") && says("switch to another model")));
}

void go_on_without_credits(Run& run) {
    Json& task = run.task();
    const Json account = base::member(task, store::task::account);
    const Json& alias = base::member(account, "alias");
    const std::string& other = accounts::method_of(account).credits;
    const std::string_view model = base::text(task, "model");
    const Json next = {
        {"kind", "switch"},
        {"text", fmt::format("{} needs usage credits on this plan; continuing with {}",
                             model.empty() ? "The default model" : model,
                             std::string(1, static_cast<char>(std::toupper(other[0]))) + other.substr(1))},
        {"at", base::now_seconds()},
        {"from", {{"alias", alias}, {"model", model}}},
        {"to", {{"alias", alias}, {"method", account["method"]}, {"model", other}}},
        {"sameProvider", true},
        {"reason", "credits"}};
    keep_attempt(task, next);
    task.update({{"model", other}, {"creditsRetry", true}});
    begin_attempt(run, next);
}

// Notes the failure in the account as well, where the user also sees it.
void note_at_account(const Run& run, const WhyFailed& why) {
    const std::string_view account = base::text(run.task(), "accountId");
    try {
        const auto db = run.profile().workspace.lock();
        if (why.is_signed_out) accounts::note_expired_sign_in(*db, account);
        if (!why.is_limit) return;
        accounts::note_refusal(*db, account);
        accounts::ask_in_next_round(*db, account);
    } catch (const Failure&) {
        // The failure of the run tells the user anyway.
    }
}

// Waits before the next try. Returns false if the run was stopped meanwhile. `said` receives the text so far,
// for bring_back().
bool wait_for_service(Run& run, int seconds, std::chrono::milliseconds second, std::string& said) {
    const Json& account = base::member(run.task(), store::task::account);
    const auto* const program = providers::find_agent_program(base::text(account, "method"));
    const Json entry = {
        {"kind", "wait"},
        {"text", fmt::format("The service is overloaded (not your limit); trying again in {} s", seconds)},
        {"at", base::now_seconds()},
        {"seconds", seconds},
        {"provider", program && !program->method.provider.empty() ? program->method.provider : "anthropic"},
        {"account", base::member(account, "alias")}};
    said = run.answer();
    start_over(run);
    run.add_activity({entry});
    run.task()[store::task::last_answer] = said;  // for the next start, in case the app is killed
    save_if_possible(run);
    run.task().erase(store::task::last_answer);

    return base::wait(seconds * second, run.stop());
}

// Restores the text from before the wait if nothing new has replaced it.
void bring_back(Run& run, std::string& said) {
    if (run.answer().empty() && !said.empty()) run.add_answer(said);
    said.clear();
}

// Continues on another account. Returns false if none is left that may do so.
bool go_on_elsewhere(Run& run, const WhyFailed& why) {
    const char* const reason = why.is_overloaded ? "overloaded" : why.is_signed_out ? "sign-in" : "limit";
    try {
        Json task = run.task();
        const auto next = go_on_with_next_account(*run.profile().workspace.lock(), task, reason);
        if (!next) {
            if (is_held_by_approved_data(*run.profile().workspace.lock(), task))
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

Outcome take_turns(Run& run, const TakeTurn& take_turn, std::chrono::milliseconds second) {
    const std::size_t activity_before = base::array(run.task(), "activity").size();
    Outcome outcome = take_one(run, take_turn);
    if (!outcome.turn && lacks_credits(run, outcome.failure)) {
        keep_answer(run, outcome.failure);
        go_on_without_credits(run);
        outcome = take_one(run, take_turn);
    }
    if (!outcome.turn && base::flag(run.task(), "resumedSession") && !run.is_stopped() &&
        !outcome.why.is_limit && !made_progress(run, activity_before)) {
        leave_session(run);
        outcome = take_one(run, take_turn);
    }
    std::string said;  // the text before the last wait
    for (int waits = 0; !outcome.turn;) {
        bring_back(run, said);
        const WhyFailed why = outcome.why;
        note_at_account(run, why);
        run.task().erase("handoff");  // outdated by the last turn
        if (run.is_stopped() || !may_pass(why)) break;

        keep_answer(run, outcome.failure);
        const bool waits_again = why.is_overloaded && waits < most_waits;
        hand_over(run, waits_again ? progress_text : handoff_text);
        if (waits_again ? !wait_for_service(run, first_wait * ++waits, second, said)
                        : !go_on_elsewhere(run, why))
            break;
        if (waits_again) remind_of_work(run.task());
        outcome = take_one(run, take_turn);
    }
    if (outcome.turn) {
        run.task().erase("handoff");
        save_if_possible(run);  // what follows, such as a test of the changes, may take minutes
    } else {
        bring_back(run, said);
    }
    return outcome;
}

}  // namespace runs
