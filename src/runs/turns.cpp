#include "runs/turns.h"

#include <algorithm>
#include <fmt/core.h>

#include "accounts/record.h"
#include "base/background.h"
#include "base/failure.h"
#include "base/text.h"
#include "base/time.h"
#include "providers/agent_programs.h"
#include "providers/sessions.h"
#include "runs/handoff.h"
#include "store/records.h"
#include "store/task_members.h"

namespace runs {

namespace {

using providers::Run;
using store::Table;

constexpr int most_waits = 2;
constexpr int first_wait = 20;  // seconds; the next one is as much longer

Outcome take_one(Run& run, const TakeTurn& take_turn) {
    try {
        return {.turn = take_turn(run)};
    } catch (const std::exception& failure) {
        // Whatever broke after a stop broke by it.
        const char* const sentence = run.is_stopped() ? "Run cancelled" : failure.what();
        return {.failure = sentence, .why = why_failed(sentence)};
    }
}

// What a failed turn leaves is worth more than a second try from the beginning.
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
        // The next save has all of it.
    }
}

void leave_session(Run& run) {
    providers::forget_session(run.profile(), base::text(run.task(), "conversationId"));
    run.task()["resumedSession"] = nullptr;
    run.task()["noResume"] = true;
    run.task()["resumeRetry"] = true;
    run.cut_answer();
}

// The person sees it at the account and can sign in again.
void note_expired_sign_in(const Run& run) {
    try {
        const auto db = run.profile().workspace.lock();
        const store::Record stored =
            store::load_record(*db, Table::accounts, base::text(run.task(), "accountId"));
        if (!stored || !base::is_text(*stored, "status", "connected")) return;
        Json account = *stored;
        const std::string id = accounts::observation_id(account);
        const store::Record earlier = store::load_record(*db, Table::settings, id);
        Json observation = earlier && earlier->is_object() ? *earlier : Json::object();
        observation.update({{"id", id},
                            {"kind", "account-observation"},
                            {"accountId", account["id"]},
                            {"binding", accounts::connection_fingerprint(account)},
                            {"configuration",
                             {{"method", base::member(account, "method")},
                              {"profile", base::member(account, "profile")},
                              {"executable", base::member(account, "executable")}}},
                            {"authStatus", "expired"},
                            {"signInExpiredAt", base::now_seconds()}});
        account["status"] = "disconnected";
        account["diagnostics"] = "Sign-in expired: renew the sign-in, then check the connection.";
        store::Savepoint savepoint{*db, "sign_in_expired"};
        store::save_record(*db, Table::settings, observation);
        store::save_record(*db, Table::accounts, account);
        savepoint.release();
    } catch (const Failure&) {
        // The run's own failure says it too.
    }
}

// False when the run was stopped meanwhile.
bool wait_for_service(Run& run, int seconds, std::chrono::milliseconds second) {
    const Json& account = base::member(run.task(), store::task::account);
    const auto* const program = providers::find_agent_program(base::text(account, "method"));
    const Json entry = {
        {"kind", "wait"},
        {"text", fmt::format("The service is overloaded (not your limit); trying again in {} s", seconds)},
        {"at", base::now_seconds()},
        {"seconds", seconds},
        {"provider", program ? program->method.provider : "anthropic"},
        {"account", base::member(account, "alias")}};
    start_over(run);
    run.add_activity({entry});
    save_if_possible(run);

    return base::wait(seconds * second, run.stop());
}

}  // namespace

Outcome take_turns(Run& run, const TakeTurn& take_turn, std::chrono::milliseconds second) {
    const std::size_t activity_before = base::array(run.task(), "activity").size();
    Outcome outcome = take_one(run, take_turn);
    if (!outcome.turn && base::flag(run.task(), "resumedSession") && !run.is_stopped() &&
        !outcome.why.is_limit && !made_progress(run, activity_before)) {
        leave_session(run);
        outcome = take_one(run, take_turn);
    }
    for (int waits = 0; !outcome.turn;) {
        const WhyFailed& why = outcome.why;
        if (why.is_signed_out) note_expired_sign_in(run);
        if (run.is_stopped() || !(why.is_overloaded || why.is_signed_out || why.is_limit)) break;

        // Whoever goes on with the request learns from it what is done.
        const bool waits_again = why.is_overloaded && waits < most_waits;
        if (!run.answer().empty()) run.task()[store::task::partial_answer] = run.answer();
        run.task()["handoff"] = (waits_again ? progress_text : handoff_text)(
            run.task(), changed_files(run.profile().folder, run.task()));
        if (!waits_again || !wait_for_service(run, first_wait * ++waits, second)) break;
        // From here on the record tells more than the text.
        if (base::array(run.task(), store::task::tried_accounts).empty()) run.task().erase("handoff");
        outcome = take_one(run, take_turn);
    }
    return outcome;
}

}  // namespace runs
