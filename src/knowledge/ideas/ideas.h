#pragma once

#include <string>

#include "store/workspace.h"

// What comes to a person's mind, in a list of the workspace or, once they have linked it, in the one that
// their ZelMail shares with others.
namespace ideas {

inline constexpr const char* own_list_id = "local-ideas";

// One action of the page's with its payload. The workspace is not locked while the service is asked.
Json act(store::Workspace& workspace, const std::string& action, const Json& payload);

}  // namespace ideas
