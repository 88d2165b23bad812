#pragma once

#include <functional>
#include <span>
#include <stop_token>

#include "runs/preparation.h"
#include "runs/queue.h"

namespace runs {

struct FinishedRun {
    store::Profile& profile;
    Queue& queue;
    Json& task;
    bool is_continued = false;  // the next run started without asking the user
    bool is_user_notified = false;
    std::string next_run = {};  // id of the run that continues the request; it may still wait for approval
};

// A step that follows the end of a task. A failure affects neither the task nor the other steps. It is
// reported in the conversation if `failure` is set.
struct AfterRunStep {
    void (*execute)(FinishedRun& run);
    const char* failure = nullptr;
    bool even_without_run = false;  // also if the task had no run, or its answer was lost
    // Also executed at the next start if the app was killed before the next part of the answer was prepared.
    bool also_after_kill = false;
};

// Registers the steps of all folders, in order of execution. Call once, before the first run.
void set_after_run_steps(std::span<const AfterRunStep> steps);
void execute_after_run_steps(FinishedRun run);

// Executes only the steps with `even_without_run`. For a task that was rejected, withdrawn or blocked, or
// whose answer could not be saved, so that nothing waits for it forever.
void execute_steps_without_run(FinishedRun run);

// For steps that continue an answer themselves (continuation.h). Call continue_with() after the workspace
// lock has been released.
Json prepare_next_part(store::Connection& db, const FinishedRun& run, const Request& request);
void continue_with(FinishedRun& run, const Json& next);

// Records that the answer asks for another part. prepare_next_part() deletes the record.
void record_next_part(store::Connection& db, const Json& task);

// Returns work that continues the answers recorded by an earlier start. The records are read right away.
std::function<void(const std::stop_token&)> continue_interrupted_answers(store::Profile& profile,
                                                                         Queue& queue);

// The steps of this folder.
void set_chat_title(FinishedRun& run);
void report_ended_programs(FinishedRun& run);
void report_disabled_files(FinishedRun& run);
void ask_advisor(FinishedRun& run);
void refresh_summary(FinishedRun& run);
void start_continuation(FinishedRun& run);
void notify_user(FinishedRun& run);

}  // namespace runs
