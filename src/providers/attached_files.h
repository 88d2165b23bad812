#pragma once

#include "providers/agent_run.h"

namespace providers {

// What people attached to the conversation, as the agent is told it, with the short texts; empty when there
// is nothing. A session that goes on knows the earlier files.
std::string describe_attached_files(const AgentRun& agent);

// Where these files lie; empty when there are none for this run.
std::filesystem::path attached_files_folder(const AgentRun& agent);

}  // namespace providers
