#pragma once

#include "base/json.h"

namespace automation {

// All that an agent may do, equal for equal rights. Work that starts by itself keeps what the person has
// accepted, and asks again when the agent's differ.
Json rights_of(const Json& agent);

// Whether work may start with these. Where nothing was accepted, only an agent that reads may.
bool are_accepted(const Json& accepted, const Json& agent);

}  // namespace automation
