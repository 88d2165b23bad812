#pragma once

#include "store/connection.h"

namespace chat {

// Fails with the sentence of the first member of an agent that is not as it must be.
void check_agent(store::Connection& db, const Json& agent);

}  // namespace chat
