#pragma once

#include "store/workspace.h"

// Installs a missing program with the system's package manager, if there is one. The user confirms a preview,
// which can be carried out once.
namespace local_programs {

Json preview_installation(store::Workspace& workspace, const Json& request);
Json install(store::Workspace& workspace, const Json& request);

}  // namespace local_programs
