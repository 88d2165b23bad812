#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "agents/teams/record.h"

// With which tools each member works: groups of them ("files", "web", "browser", "marketing", "attachments")
// and plugins of the user's own agent program, as the lead's plan says.
namespace teams {

// What a member's options in the plan mean: an array of groups, or null when they leave it open.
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

// Every channel that a member may write for, once.
Json publishing_channels(const Json& run);

}  // namespace teams
