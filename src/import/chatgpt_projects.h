#pragma once

#include <string>
#include <string_view>

#include "store/workspace.h"

namespace imports {

// Returns the ChatGPT projects with chats that are in no project here. Exports contain no list of projects,
// so they are found through their chats.
Json list_chatgpt_projects(store::Workspace& workspace);

// Moves the chats of a ChatGPT project to a project here, which is created if missing. Returns {projectId,
// conversations}.
Json file_chatgpt_project(store::Workspace& workspace, std::string_view chatgpt_id, std::string_view name);

}  // namespace imports
