#pragma once

#include <filesystem>

#include "base/events.h"
#include "platform/desktop.h"
#include "store/workspace.h"

namespace store {

// What nearly every subsystem works with: the user's open workspace and the ways to reach the person.
struct Profile {
    std::filesystem::path folder;
    Workspace& workspace;
    platform::Desktop& desktop;
    base::Events events;
};

}  // namespace store
