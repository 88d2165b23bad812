#pragma once

#include "store/connection.h"

namespace chat {

// Fails with the message for the agent's first invalid member.
void check_agent(store::Connection& db, const Json& agent);

}  // namespace chat
