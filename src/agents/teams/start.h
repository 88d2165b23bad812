#pragma once

#include "runs/queue.h"

namespace teams {

// Returns the snapshot that the user has to confirm before the start (snapshot.h).
Json preview(store::Profile& profile, const Json& request);

// Starts the team if nothing has changed since the preview. Returns the team run.
Json start(store::Profile& profile, runs::Queue& queue, const Json& request);

// Cancels all tasks of a team, or none if this fails. Returns the team run.
Json cancel(store::Profile& profile, runs::Queue& queue, const Json& request);

}  // namespace teams
