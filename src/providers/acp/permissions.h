#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "providers/acp/agent_quirks.h"

// Decides whether an agent may do what it asks for. Nothing that the agent writes, says or names extends the
// permissions of its run.
namespace providers::acp {

struct Permissions {
    store::Rights rights = store::Rights::answers;
    std::filesystem::path folder;              // its working folder, with symlinks resolved
    std::vector<std::string> tools;            // tools of the run's servers, from list_tools()
    std::vector<std::string> always_allowed;   // permanently allowed by the user
    std::vector<std::string> disabled_groups;  // groups of tools that the user has switched off
};

enum class Verdict { allow, deny, ask };
Verdict check_permission(const Permissions& permissions, const Json& call, const std::optional<Tool>& tool);

// Returns the name under which the user can permanently allow such calls. Returns nullopt if the call has no
// reliable name, or changes files that other programs run automatically.
std::optional<std::string> permission_name(const Json& call, const std::optional<Tool>& tool,
                                           const std::filesystem::path& folder);

// Returns the response to a permission request, chosen from the options that came with it.
Json choose_option(const Json& options, bool allow);

}  // namespace providers::acp
