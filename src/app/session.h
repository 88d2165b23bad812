#pragma once

#include <condition_variable>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "app/services.h"
#include "app/setup.h"
#include "base/events.h"
#include "platform/desktop.h"

namespace app {

// The running app from its first moment on. The workspace is checked and opened on a thread beside it;
// whoever asks for what that brings waits for it.
class Session {
  public:
    Session(Setup setup, platform::Desktop& desktop, base::Events events);
    ~Session();
    Session(const Session&) = delete;

    const std::filesystem::path& folder() const { return setup_.folder; }

    // What the start found. Waits for the check of the workspace.
    StartupStatus status();

    // The open workspace; null when it could not be opened. Waits for that to be known.
    Services* services();

    platform::Desktop& desktop;
    const base::Events events;

  private:
    void open();
    void wait_until_open();

    Setup setup_;
    std::mutex mutex_;
    std::condition_variable changed_;
    bool open_ = false;  // the outcome is known
    std::unique_ptr<Services> services_;
    std::jthread opener_;
};

}  // namespace app
