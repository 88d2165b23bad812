#pragma once

#include <optional>

#include "providers/agent_run.h"

namespace mail {

// The first mailbox that the person gave to the agent and has not switched off.
std::optional<providers::ToolServer> offer_mailbox(const providers::AgentRun& agent);

}  // namespace mail
