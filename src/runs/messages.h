#pragma once

#include "base/json.h"

namespace runs {

// Returns the messages that are sent to the model for a prepared request: a system message that tells the
// agent who it is, how it may work and which rules apply, the earlier messages of the conversation, and the
// user's message. Doesn't access the workspace and never throws. `agent` is null for a question without an
// agent.
Json assemble_messages(const Json& agent, const Json& request);

}  // namespace runs
