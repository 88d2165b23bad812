#pragma once

#include <string>

#include "store/workspace.h"

// The user's list of ideas. It is stored in the workspace or, if linked, in their ZelMail, which shares it
// with others.
namespace ideas {

inline constexpr const char* local_list_id = "local-ideas";

// Carries out an action of the page. The workspace isn't locked while the service is asked.
Json run_action(store::Workspace& workspace, const std::string& action, const Json& payload);

}  // namespace ideas
