#pragma once

#include "base/json.h"

namespace automation {

// Returns an agent's rights in a form that is equal for equal rights. Work that starts by itself stores the
// rights that the user has accepted, and asks again if the agent's rights differ.
Json rights_of(const Json& agent);

// Whether work may start with the agent's current rights. If none were accepted, only an agent that can't
// change files may start.
bool are_rights_accepted(const Json& accepted, const Json& agent);

}  // namespace automation
