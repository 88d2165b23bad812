#include "runs/after_run.h"

#include <array>

#include "base/failure.h"
#include "base/localize.h"
#include "base/text.h"
#include "runs/adjustments.h"
#include "runs/continuation.h"
#include "runs/decision.h"
#include "runs/notes.h"
#include "runs/notification.h"
#include "runs/preparation.h"
#include "runs/request_text.h"
#include "runs/review.h"
#include "runs/summary.h"
#include "runs/title.h"
#include "store/settings.h"

namespace runs {

namespace {

struct Finished {
    store::Profile& profile;
    Queue& queue;
    const Json& task;
    bool is_followed = false;  // by a run that has started by itself
};

void give_title(Finished& run) {
    if (!base::is_text(run.task, "status", "completed")) return;
    const auto db = run.profile.workspace.lock();
    title_conversation(*db, base::text(run.task, "conversationId"), original_request(run.task));
}

void ask_advisor(Finished& run) {
    start_review(run.profile, run.task);
}

void bring_summary_up_to_date(Finished& run) {
    update_summary(run.profile, run.task, Occasion::finished_run);
}

void say_that_it_is_stuck(const Finished& run) {
    std::string language;
    {
        const auto db = run.profile.workspace.lock();
        language = store::interface_language(*db);
    }
    post_note(run.profile, run.task, base::localize_text(language, "continue-stuck"), {{"continued", true}});
}

// What the agent asked for at the end of its answer: another part, or the same again with more tools.
void do_what_the_answer_asks(Finished& run) {
    const Json& task = run.task;
    const auto wish = read_follow_up(task);
    if (!wish) return;
    const bool goes_on = wish->kind == FollowUp::go_on;
    std::string prompt{base::text(task, "prompt")};
    if (goes_on) {
        const std::string_view output = base::text(task, "output");
        const auto next = continuation_prompt(prompt, output);
        if (reports_same_obstacle(prompt, output)) return say_that_it_is_stuck(run);
        if (!next) return;
        prompt = *next;
    }
    Json next;
    {
        const auto db = run.profile.workspace.lock();
        store::Savepoint savepoint{*db, "continue_task"};
        next = prepare(*db, run.profile.folder,
                       {.conversation = std::string{base::text(task, "conversationId")},
                        .account = std::string{base::text(task, "accountId")},
                        .agent = std::string{base::text(task, "agentId")},
                        .model = std::string{base::text(task, "model")},
                        .prompt = std::move(prompt),
                        .include_context = base::flag(task, "includeContext", true),
                        .include_history = task.contains("historyPassages")});
        if (const auto effort = base::optional_text(task, "effort")) set_effort(next, *effort);
        if (wish->kind == FollowUp::browser) next["needsBrowser"] = true;
        if (wish->kind == FollowUp::plugin) choose_plugins(*db, next, {wish->name});
        next[goes_on ? "continued" : "switchedForTask"] = true;
        if (goes_on) next["chatPrompt"] = original_request(task);
        next["languageText"] = language_text(task);
        if (task.contains("attachments")) next["attachments"] = task["attachments"];
        renew_messages(*db, next);
        save_waiting(*db, next);
        savepoint.release();
    }
    next = start_if_allowed(run.profile, run.queue, next);
    run.is_followed = !base::is_text(next, "status", "waiting-approval");
}

void tell_the_person(Finished& run) {
    if (!run.is_followed) announce_end(run.profile, run.task);
}

// In their order. What fails is told in the conversation where a sentence for it stands here.
struct Step {
    void (*take)(Finished& run);
    const char* failure = nullptr;
};
constexpr std::array steps = {
    Step{give_title},
    Step{ask_advisor, "Kontrola poradcem se nespustila: {0}"},
    Step{bring_summary_up_to_date},
    Step{do_what_the_answer_asks,
         "Nástroje pro tento úkol se nepodařilo zapnout: {0}. Napište prosím zprávu znovu."},
    Step{tell_the_person},
};

}  // namespace

void follow_up(store::Profile& profile, Queue& queue, const Json& task) {
    Finished run{profile, queue, task};
    for (const Step& step : steps) {
        try {
            step.take(run);
        } catch (const std::exception& failure) {
            if (step.failure)
                post_note(profile, task, base::replace_all(step.failure, "{0}", failure.what()));
        }
    }
}

}  // namespace runs
