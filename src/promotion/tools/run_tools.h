#pragma once

#include <optional>

#include "providers/agent_run.h"

namespace media_tools {

// For runs that may use media (grants.h).
std::optional<providers::ToolServer> offer_media(const providers::AgentRun& agent);
std::string media_note(const providers::AgentRun& agent);

}  // namespace media_tools
