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
    bool is_followed = false;  // the next run started without asking the user
    bool is_told = false;      // the user has been notified of its end
    std::string next = {};     // id of the run that continues the request; it may still wait for approval
};

// A step that follows the end of a task. A failure affects neither the task nor the other steps. It is
// reported in the conversation if `failure` is set.
struct AfterRunStep {
    void (*take)(Finished& run);
    const char* failure = nullptr;
    bool even_without_run = false;  // also if the task had no run, or its answer was lost
    // Also take the step at the next start if the app was killed before the next part of the answer was
    // prepared.
    bool also_after_kill = false;
};

// Registers the steps of all folders, in order of execution. Call once, before the first run.
void set_after_run_steps(std::span<const AfterRunStep> steps);
void take_after_run_steps(Finished run);

// Takes only the steps with `even_without_run`. For a task that was rejected, withdrawn or blocked, or whose
// answer could not be saved, so that nothing waits for it forever.
void take_steps_without_run(Finished run);

// For steps that continue an answer themselves (continuation.h). Call go_on_with() after the workspace lock
// has been released.
Json prepare_next_part(store::Connection& db, const Finished& run, const Request& request);
void go_on_with(Finished& run, const Json& next);

// Notes that the answer asks for another part. prepare_next_part() deletes the note.
void note_next_part(store::Connection& db, const Json& task);

// Returns work that continues the answers noted by an earlier start. The notes are collected right away.
std::function<void(const std::stop_token&)> next_parts_left(store::Profile& profile, Queue& queue);

// The steps of this folder.
void give_title(Finished& run);
void tell_what_was_ended(Finished& run);
void tell_what_was_switched_off(Finished& run);
void ask_advisor(Finished& run);
void bring_summary_up_to_date(Finished& run);
void do_what_the_answer_asks(Finished& run);
void tell_the_person(Finished& run);

}  // namespace runs
