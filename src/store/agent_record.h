#pragma once

#include <string>

#include "store/connection.h"

namespace store {

// Returns the id of the agent's first project, or an empty string.
std::string first_project(const Json& agent);

// Whether the agent works on posts, pictures and videos: its `promotionKit` setting if there is one,
// otherwise whether it has a publish channel other than a mailbox.
bool does_promotion(Connection& db, const Json& agent);

}  // namespace store
