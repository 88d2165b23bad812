#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "platform/file_lock.h"

namespace app {

// Problems at startup, which the front end shows instead of the workspace.
struct StartupStatus {
    std::optional<std::string> error;
    std::optional<std::string> redirected;  // the app whose private copy of the data this process sees
    bool recoverable = false;
    bool locked = false;       // another process uses the profile, or its lock can't be taken
    std::string lock_problem;  // if `locked`: "open", "read-only", "not-yours" or "other"
};

// The folders of this process, and what was found there before opening any database.
struct Setup {
    std::filesystem::path data_folder;                       // shared by all profiles of the user
    std::filesystem::path folder;                            // the profile's own
    std::string title = "Tavrel — Your AI agent workspace";  // of the window
    std::optional<platform::FileLock> lock;
    StartupStatus status;
};

// Determines the profile folder and takes its lock. Returns nullopt if an app that is already running was
// brought to the front instead.
std::optional<Setup> set_up();

}  // namespace app
