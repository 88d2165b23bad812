#pragma once

#include <string>
#include <string_view>

#include "store/workspace.h"

namespace imports {

// ChatGPT exports no list of projects, but its chats name theirs. Lists those with chats that are in no
// project here.
Json list_chatgpt_projects(store::Workspace& workspace);

// Puts the chats of one into a project, which is made when it is missing. Gives {projectId, conversations}.
Json file_chatgpt_project(store::Workspace& workspace, std::string_view chatgpt_id, std::string_view name);

}  // namespace imports
