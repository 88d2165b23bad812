#pragma once

#include "providers/agent_run.h"

namespace providers {

// A folder can make programs start and hand over files of the person's, only because an agent works there:
// git and the agent programs do what they find in it. Before the first run there, and after each change of
// it, the person reads all of that and decides. The run waits for that, whoever began it. When the answer is
// no, a program that can leave all of it out goes on without, and any other run fails. Nothing where there is
// nothing to decide.
std::optional<bool> ask_about_folder(const AgentRun& agent, const std::filesystem::path& folder);

}  // namespace providers
