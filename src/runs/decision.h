#pragma once

#include <string_view>

#include "runs/queue.h"

namespace runs {

// The user's answer to a request that waits for approval. Gives the task as it is then.
Json decide(store::Profile& profile, Queue& queue, std::string_view task_id, bool approve);

// Starts a prepared request without asking where the agent's rights, or a plain question without an agent,
// allow it; else it goes on waiting. Gives the task as it is then.
Json start_if_allowed(store::Profile& profile, Queue& queue, const Json& task);

// Stops a run, or takes a request back that has not started yet.
void cancel(store::Profile& profile, Queue& queue, std::string_view task_id, std::string_view reason);

}  // namespace runs
