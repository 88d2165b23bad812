#pragma once

#include "store/workspace.h"

// A missing program is installed by the system's package manager, where there is one: first the person sees
// what exactly, then that is done once.
namespace local_programs {

Json preview_installation(store::Workspace& workspace, const Json& wish);
Json install(store::Workspace& workspace, const Json& wish);

}  // namespace local_programs
