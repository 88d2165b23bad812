#pragma once

#include <functional>
#include <string_view>

#include "runs/preparation.h"
#include "runs/queue.h"

namespace runs {

// What in the agent's settings lets it start without the person being asked; null when nothing does.
const char* right_to_start(const Json& agent);
// The same for the task, also for one without an agent; nothing when the person has to be asked.
std::optional<Approval> approval_by_rights(store::Connection& db, const Json& task);

// Lets the task start. Gives the record of its approval, which is to be stored with it.
Json approve(Json& task, const Approval& approval);

// The user's answer to a request that waits for approval. Gives the task as it is then. `check` may fail, for
// an answer that was given to something else.
Json decide(store::Profile& profile, Queue& queue, std::string_view task_id, bool approve,
            const std::function<void(const Json& task)>& check = {});

// Starts a prepared request without asking where the agent's rights, or a plain question without an agent,
// allow it; else it goes on waiting. Gives the task as it is then.
Json start_if_allowed(store::Profile& profile, Queue& queue, const Json& task);

// Stops a run, or takes a request back that has not started yet.
void cancel(store::Profile& profile, Queue& queue, std::string_view task_id, std::string_view reason);

}  // namespace runs
