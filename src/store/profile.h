#pragma once

#include <filesystem>

#include "base/events.h"
#include "platform/desktop.h"
#include "store/active_work.h"
#include "store/workspace.h"

namespace store {

// Context of most subsystems: the user's open workspace, the active work, and the ways to reach the user.
struct Profile {
    std::filesystem::path folder;
    Workspace& workspace;
    platform::Desktop& desktop;
    ActiveWork& active;
    base::Events events;
};

}  // namespace store
