#pragma once

#include <string>
#include <vector>

#include "providers/agent_run.h"

namespace providers {

// What Codex may reach on the disk, as one of its permission profiles.
struct CodexPermissions {
    std::string name;
    nlohmann::ordered_json files;  // for each place "read", "write" or "deny"
};

// For an agent that looks into its folder, one that may change what is in there, and one that asks.
CodexPermissions codex_reads_folder(const AgentRun& agent);
CodexPermissions codex_changes_folder(const AgentRun& agent);
CodexPermissions codex_asks(const AgentRun& agent);

// As arguments of "-c", and as one set of settings. None of them reaches the network.
std::vector<std::string> as_codex_arguments(const CodexPermissions& permissions);
Json as_codex_settings(const CodexPermissions& permissions);

}  // namespace providers
