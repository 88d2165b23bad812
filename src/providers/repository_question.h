#pragma once

#include "providers/agent_run.h"

namespace providers {

// Agent programs start git by themselves, and git starts what the settings of the folder's repository name.
// Before the first run there, and after each change of those lines, the person reads them and decides. The
// run waits for that, whoever began it, and fails when the answer is no.
void ask_about_repository(const AgentRun& agent, const std::filesystem::path& folder);

}  // namespace providers
