#pragma once

#include "base/background.h"
#include "providers/agent_run.h"

// No talk over the protocol is taken up again, but the programs keep what was said, readable, in the folder
// of their sign-in, which is often the person's own.
namespace providers::acp {

// Removes when the run has ended what the program of that name keeps of the session. It is noted until then.
void forget_talk_later(Run& run, std::string_view program, const platform::Environment& environment,
                       const std::string& session);

// What runs left that were cut off. To be called before the first run.
base::Background::Work forget_left_talks(const std::filesystem::path& profile_folder);

}  // namespace providers::acp
