#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <thread>

#include "base/files.h"

namespace app {

// Returns the token with which the desktop permits this process to take the focus. Empty if the desktop did
// not start it.
std::string startup_token();

// Asks the app that already uses this profile to show its window. Returns true only if it confirms that.
bool show_running_app(const std::filesystem::path& folder);

// Answers show_running_app() of other processes as long as it exists. Only for the process that holds the
// profile's lock.
class InstanceServer {
  public:
    // Shows the window and returns whether that was still possible. `token` is the startup_token() of the
    // other process and may be empty.
    using Show = std::function<bool(const std::string& token)>;
    InstanceServer(const std::filesystem::path& folder, Show show);
    ~InstanceServer();
    InstanceServer(const InstanceServer&) = delete;

  private:
    void serve();

    base::Descriptor socket_;
    Show show_;
    std::jthread thread_;
};

}  // namespace app
