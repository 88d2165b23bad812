#pragma once

#include <string>
#include <vector>

#include "automation/due.h"
#include "runs/after_run.h"

// Runs of workflows, stored as settings rows. The status is "running" while a step's task is active,
// "waiting" until the user approves, then "completed", "failed", "cancelled" or "interrupted".
namespace automation {

bool is_workflow_active(store::Connection& db, std::string_view workflow);
std::vector<store::Record> runs_of_workflow(store::Connection& db, std::string_view workflow);

// Actions of the user. Each returns the updated record of the run.
Json start_workflow(store::Profile& profile, runs::Queue& queue, std::string_view id, const Json& input);
Json approve_workflow_step(store::Profile& profile, runs::Queue& queue, std::string_view run,
                           std::string_view note);
Json stop_workflow(store::Profile& profile, runs::Queue& queue, std::string_view run);

// Automatic starts. The day is recorded together with the start, and a failed start counts as well.
// start_due_workflow() returns the record of the run, null if the workflow is no longer due.
std::vector<std::string> find_due_workflows(store::Connection& db, const Moment& moment,
                                            bool is_online = true);
Json start_due_workflow(store::Connection& db, const std::filesystem::path& profile, const std::string& id,
                        const Moment& moment);
void notify_if_waiting(store::Profile& profile, const Json& run);

// Continues the workflow when a step's task has ended or will never run: starts the next step or ends the
// workflow.
void continue_workflow(runs::FinishedRun& finished);

// Called when the workspace is opened. Sets workflows back to "running" if their step only waits for the
// user's approval, since the end of the app didn't interrupt it.
void restore_waiting_workflows(store::Connection& db);

}  // namespace automation
