#pragma once

#include "providers/agent_run.h"

namespace providers {

// Returns the prompt section about files that the user has attached to the conversation, including short
// texts. Empty if there are none, or if a resumed session already knows them all.
std::string describe_attached_files(const AgentRun& agent);

// Returns the folder with these files, empty if the run has none.
std::filesystem::path attached_files_folder(const AgentRun& agent);

}  // namespace providers
