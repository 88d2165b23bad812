#pragma once

#include "base/background.h"
#include "providers/agent_run.h"

// Removal of what programs store about ACP sessions. These are never resumed, but the programs keep them
// readable in the folder of their sign-in, which is often the user's own.
namespace providers::acp {

// Schedules the removal of what the named program stores about the session for the end of the run. A marker
// file remains until it is done.
void schedule_session_cleanup(Run& run, std::string_view program, const platform::Environment& environment,
                              const std::string& session);

// Returns work that removes what interrupted runs have left. Call before the first run.
base::Background::Work clean_up_interrupted_sessions(const std::filesystem::path& profile_folder);

}  // namespace providers::acp
