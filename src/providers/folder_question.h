#pragma once

#include "providers/agent_run.h"

namespace providers {

// Asks the user whether the folder's settings may take effect. Git and agent programs follow them as soon as
// an agent works there, and they can start programs and disclose the user's files. The user sees all of them
// before the first run there and after each change. Every run waits for the answer, even if it was started
// automatically.
//
// Returns true if the user allows them, and nullopt if there is nothing to decide. If the user refuses,
// returns false if the program can work without these settings, and fails otherwise.
std::optional<bool> ask_about_folder(const AgentRun& agent, const std::filesystem::path& folder);

}  // namespace providers
