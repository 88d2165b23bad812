#pragma once

#include <string_view>

#include "base/json.h"
#include "store/profile.h"

namespace folders {

// What a project's page does with its folder: tells the state of its repository ("git"), or opens it in the
// person's editor ("vscode"), terminal ("terminal") or file manager ("explorer").
Json use_developer_tool(const store::Profile& profile, std::string_view action, std::string_view folder);

}  // namespace folders
