#pragma once

#include "store/connection.h"

namespace skills {

// Gives an agent the skills of a pack, and makes the agent first where the request brings one. All of it is
// saved or nothing; the same request sent again only gives its first result: {added, agentName}.
Json apply_role_pack(store::Connection& db, const Json& request);

}  // namespace skills
