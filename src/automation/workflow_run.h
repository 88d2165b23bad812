#pragma once

#include <string>
#include <vector>

#include "automation/due.h"
#include "runs/after_run.h"

// One run of a workflow, a settings row: "running" while a step's task is under way, "waiting" for the
// person's yes, then "completed", "failed", "cancelled" or "interrupted".
namespace automation {

bool is_at_work(store::Connection& db, std::string_view workflow);
std::vector<store::Record> runs_of_workflow(store::Connection& db, std::string_view workflow);

// What the person does with it. Each gives the run's record as it is then.
Json start_workflow(store::Profile& profile, runs::Queue& queue, std::string_view id, const Json& input);
Json approve_workflow_step(store::Profile& profile, runs::Queue& queue, std::string_view run,
                           std::string_view note);
Json stop_workflow(store::Profile& profile, runs::Queue& queue, std::string_view run);

// Those that start by themselves: the day is noted with the start, and one that fails counts as well. Gives
// the run's record; null where it is no longer due.
std::vector<std::string> find_due_workflows(store::Connection& db, const Moment& moment,
                                            bool is_online = true);
Json start_due_workflow(store::Connection& db, const std::filesystem::path& profile, const std::string& id,
                        const Moment& moment);
void tell_if_it_waits(store::Profile& profile, const Json& run);  // for the person

// The end of a step's task, also of one that never ran: the next step, or the end of the workflow.
void follow_workflow_step(runs::Finished& finished);

// At the opening of the workspace: a step that waits for the person's approval was not cut off.
void bring_back_waiting_workflows(store::Connection& db);

}  // namespace automation
