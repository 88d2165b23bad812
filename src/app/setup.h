#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "platform/file_lock.h"

namespace app {

// What the front end shows instead of the workspace when the start did not go well.
struct StartupStatus {
    std::optional<std::string> error;
    std::optional<std::string> redirected;  // the app whose private copy of the data this process sees
    bool recoverable = false;
    bool locked = false;   // another process works with the profile, or its lock cannot be had
    std::string obstacle;  // then: "open", "read-only", "not-yours" or "other"
};

// Where this process works and what it found there before anything was opened.
struct Setup {
    std::filesystem::path data_folder;                       // shared by all profiles of the user
    std::filesystem::path folder;                            // the profile's own
    std::string title = "Tavrel — Your AI agent workspace";  // of the window
    std::optional<platform::FileLock> lock;
    StartupStatus status;
};

// Settles the profile folder and takes its lock. Nothing when a running app was brought forward instead.
std::optional<Setup> set_up();

}  // namespace app
