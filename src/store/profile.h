#pragma once

#include <filesystem>

#include "base/events.h"
#include "platform/desktop.h"
#include "store/active_work.h"
#include "store/workspace.h"

namespace store {

// What nearly every subsystem works with: the user's open workspace and the ways to reach the person.
struct Profile {
    std::filesystem::path folder;
    Workspace& workspace;
    platform::Desktop& desktop;
    ActiveWork& active;
    base::Events events;
};

}  // namespace store
