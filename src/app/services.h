#pragma once

#include <memory>

#include "store/profile.h"
#include "store/workspace.h"

namespace app {

class Session;
struct StartupStatus;

// The open workspace and all that works on it: one member for each subsystem, in the order in which they are
// built. Commands take what they need from here and hand it on, so that no subsystem knows this struct.
struct Services {
#if __has_include("store/workspace.cpp")
    explicit Services(Session& session);

    store::Workspace workspace;
    store::Profile profile;
#endif
};

// Checks and opens the workspace. Null when it cannot be opened; the status then says why.
std::unique_ptr<Services> open_services(Session& session, StartupStatus& status);

}  // namespace app
