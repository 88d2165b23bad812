#pragma once

#include <functional>
#include <span>
#include <stop_token>

#include "runs/preparation.h"
#include "runs/queue.h"

namespace runs {

struct Finished {
    store::Profile& profile;
    Queue& queue;
    Json& task;
    bool is_followed = false;  // by a run that has started by itself
    bool is_told = false;      // the person knows of its end already
    std::string next = {};     // the run that goes on with what this one was asked, also while it waits
};

// What follows from a finished task beside its own record. A step that fails spoils neither the task nor the
// others; it is told in the conversation where a sentence for it stands here.
struct AfterRunStep {
    void (*take)(Finished& run);
    const char* failure = nullptr;
    bool even_without_run = false;  // also where the task ended without one, or without its answer
    bool also_after_kill = false;  // at the next start, when the app was killed before the answer's next part
};

// What every room lets follow, in this order. Handed over once, before the first run.
void set_after_run_steps(std::span<const AfterRunStep> steps);
void take_after_run_steps(Finished run);

// The same for a task that was rejected, taken back or blocked, or whose answer could not be saved, so that
// whoever waits for it does not do so for ever.
void take_steps_without_run(Finished run);

// For steps that see to it themselves what the answer asks for (continuation.h). The second one comes when
// the workspace is no longer locked.
Json prepare_next_part(store::Connection& db, const Finished& run, const Request& request);
void go_on_with(Finished& run, const Json& next);

// That the answer asks for another part, until that is prepared.
void note_next_part(store::Connection& db, const Json& task);

// What such notes of an earlier start ask for. Finds them at once, and gives what does the work.
std::function<void(const std::stop_token&)> next_parts_left(store::Profile& profile, Queue& queue);

// What this room lets follow.
void give_title(Finished& run);
void tell_what_was_ended(Finished& run);
void tell_what_was_switched_off(Finished& run);
void ask_advisor(Finished& run);
void bring_summary_up_to_date(Finished& run);
void do_what_the_answer_asks(Finished& run);
void tell_the_person(Finished& run);

}  // namespace runs
