#pragma once

#include <optional>

#include "providers/agent_run.h"

namespace mail {

// Returns the tools for the first mailbox that the user has given to the agent and not disabled. nullopt if
// there is none.
std::optional<providers::ToolServer> offer_mailbox(const providers::AgentRun& agent);

}  // namespace mail
