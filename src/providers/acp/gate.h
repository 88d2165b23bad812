#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "providers/acp/manners.h"

// Whether an agent may do what it asks for. Nothing that it writes, says or names gives it more than its run
// was allowed.
namespace providers::acp {

struct Limits {
    store::Rights rights = store::Rights::answers;
    std::filesystem::path folder;     // where it works, resolved
    std::vector<std::string> tools;   // of the run's servers, as list_tools() names them
    std::vector<std::string> always;  // what the person has allowed for good
    std::vector<std::string> off;     // groups of tools that they switched off
};

enum class Verdict { allow, deny, ask };
Verdict judge(const Limits& limits, const Json& call, const std::optional<Tool>& tool);

// The kind under which a call can be allowed for good; nothing for one that has no certain name, or that
// changes what runs by itself.
std::optional<std::string> kind_to_keep(const Json& call, const std::optional<Tool>& tool,
                                        const std::filesystem::path& folder);

// The answer to a permission request, out of the options that came with it.
Json choose_option(const Json& options, bool allow);

}  // namespace providers::acp
