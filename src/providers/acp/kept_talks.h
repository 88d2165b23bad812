#pragma once

#include "base/background.h"
#include "providers/agent_run.h"

// Removal of what programs store about ACP sessions. These are never resumed, but the programs keep them
// readable in the folder of their sign-in, which is often the user's own.
namespace providers::acp {

// Schedules the removal of what the named program stores about the session for the end of the run. A note on
// the disk remains until it is done.
void forget_talk_later(Run& run, std::string_view program, const platform::Environment& environment,
                       const std::string& session);

// Returns work that removes what interrupted runs have left. Call before the first run.
base::Background::Work forget_left_talks(const std::filesystem::path& profile_folder);

}  // namespace providers::acp
