#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "providers/agent_run.h"

namespace providers {

// What the person and their project forbid a program in its settings (`permissions.deny`), as its rules. They
// hold for every agent, also where it gets none of these settings otherwise: a rule like that can only take
// something away.
std::vector<std::string> forbidden_by_settings(const AgentRun& agent, const platform::ProgramHome& program);

// What the person lets Claude Code do unasked (`permissions.allow`), as its rules. That was said of their own
// work, so an agent asks for it all the same.
std::vector<std::string> allowed_by_settings(const std::filesystem::path& claude_home);

}  // namespace providers
