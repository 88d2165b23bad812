#pragma once

#include <functional>
#include <string_view>

#include "runs/preparation.h"
#include "runs/queue.h"

namespace runs {

// Returns which of the agent's settings permits it to start without asking the user, null if none does.
const char* automatic_start_reason(const Json& agent);
// Like automatic_start_reason(), but for a task, which may have no agent. nullopt if the user has to be
// asked.
std::optional<Approval> automatic_approval(store::Connection& db, const Json& task);

// Marks the task as approved and queued. Returns the approval record, which has to be saved with the task.
Json approve(Json& task, const Approval& approval);

// Applies the user's decision about a request that waits for approval. Returns the updated task. `check` may
// throw, to refuse a decision that was made about something else.
Json decide(store::Profile& profile, Queue& queue, std::string_view task_id, bool approve,
            const std::function<void(const Json& task)>& check = {});

// Starts a prepared request without asking if automatic_approval() permits it. Otherwise it keeps waiting.
// Returns the updated task.
Json start_if_allowed(store::Profile& profile, Queue& queue, const Json& task);

// Stops a run, or withdraws a request that has not started yet.
void cancel(store::Profile& profile, Queue& queue, std::string_view task_id, std::string_view reason);

}  // namespace runs
