#pragma once

#include <string>

#include "base/json.h"
#include "tools/source/project.h"

namespace source {

// Copies a project into the agent's own folder. What is there already stays, and a folder that holds one
// project never takes in another.
std::string copy_project(const OpenedFolders& opened, const Json& arguments);  // project

}  // namespace source
