#pragma once

#include "providers/agent_run.h"

namespace providers {

// Paragraphs about this run for the agent's instructions, beside what the request itself says.
std::string build_prompt_additions(const AgentRun& agent);

}  // namespace providers
