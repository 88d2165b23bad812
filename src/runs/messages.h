#pragma once

#include "base/json.h"

namespace runs {

// What is sent to the model for a prepared request: a system message that tells the agent who it is, how it
// may work and which rules hold, the conversation's earlier messages, and the user's own. Reads only its
// arguments and never fails. `agent` is null for a question without an agent.
Json assemble_messages(const Json& agent, const Json& request);

}  // namespace runs
