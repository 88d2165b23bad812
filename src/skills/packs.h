#pragma once

#include "store/connection.h"

namespace skills {

// Adds the skills of a pack to an agent, which is created first if the request contains one. Saves everything
// or nothing. Sending the same request again only returns the first result: {added, agentName}.
Json apply_role_pack(store::Connection& db, const Json& request);

}  // namespace skills
