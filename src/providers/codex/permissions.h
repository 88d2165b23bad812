#pragma once

#include <string>
#include <vector>

#include "providers/agent_run.h"

namespace providers {

// File access of Codex, as one of its permission profiles.
struct CodexPermissions {
    std::string name;
    nlohmann::ordered_json files;  // "read", "write" or "deny" for each path
};

// Return the profile of an agent that only reads its folder, of one that may change files there, and of one
// that asks before anything else.
CodexPermissions codex_read_permissions(const AgentRun& agent);
CodexPermissions codex_edit_permissions(const AgentRun& agent);
CodexPermissions codex_ask_permissions(const AgentRun& agent);

// Return the profile as arguments of "-c" and as a settings object. Neither allows network access.
std::vector<std::string> as_codex_arguments(const CodexPermissions& permissions);
Json as_codex_settings(const CodexPermissions& permissions);

}  // namespace providers
