#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "providers/acp/manners.h"

// Decides whether an agent may do what it asks for. Nothing that the agent writes, says or names extends the
// permissions of its run.
namespace providers::acp {

struct Limits {
    store::Rights rights = store::Rights::answers;
    std::filesystem::path folder;     // its working folder, with symlinks resolved
    std::vector<std::string> tools;   // tools of the run's servers, from list_tools()
    std::vector<std::string> always;  // permanently allowed by the user
    std::vector<std::string> off;     // groups of tools that the user has switched off
};

enum class Verdict { allow, deny, ask };
Verdict judge(const Limits& limits, const Json& call, const std::optional<Tool>& tool);

// Returns the name under which the user can permanently allow such calls. Returns nullopt if the call has no
// reliable name, or changes files that other programs run automatically.
std::optional<std::string> kind_to_keep(const Json& call, const std::optional<Tool>& tool,
                                        const std::filesystem::path& folder);

// Returns the response to a permission request, chosen from the options that came with it.
Json choose_option(const Json& options, bool allow);

}  // namespace providers::acp
