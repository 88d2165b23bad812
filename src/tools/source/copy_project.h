#pragma once

#include <string>

#include "base/json.h"
#include "tools/source/project.h"

namespace source {

// Copies a project into the agent's work folder. Existing files are kept, and a folder with one project never
// receives another.
std::string copy_project(const SharedFolders& shared, const Json& arguments);  // uses project

}  // namespace source
