#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "agents/teams/record.h"

// Selects each member's tools from the lead's plan: tool groups ("files", "web", "browser", "marketing",
// "attachments") and plugins of the user's own agent program.
namespace teams {

// Returns the tool groups in a member's options of the plan, null if these leave it open.
Json tool_groups(const Json& options);
std::vector<std::string> plugin_names(const Json& options);

Json worker_options(const Json& plan, const Json& workers);  // one entry for each worker
Json lead_options(const Json& options);

struct Tools {
    std::vector<std::string> groups;
    std::vector<std::string> plugins;
    bool has(std::string_view group) const;
};
Tools tools_of(const Json& run, std::string_view stage, const Json& member);

// Returns the channels for which any member may write, without duplicates.
Json publishing_channels(const Json& run);

}  // namespace teams
