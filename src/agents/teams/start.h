#pragma once

#include "runs/queue.h"

namespace teams {

// What the person has to confirm before the team starts (snapshot.h).
Json preview(store::Profile& profile, const Json& request);

// Starts the team if nothing has changed since that preview; gives the team run.
Json start(store::Profile& profile, runs::Queue& queue, const Json& request);

// Ends all of a team's work, or none of it. Gives the team run.
Json cancel(store::Profile& profile, runs::Queue& queue, const Json& request);

}  // namespace teams
