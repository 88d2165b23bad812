#pragma once

#include <condition_variable>
#include <filesystem>
#include <memory>
#include <mutex>
#include <thread>

#include "app/services.h"
#include "app/setup.h"
#include "base/events.h"
#include "base/guarded.h"
#include "platform/desktop.h"
#include "store/state.h"

namespace app {

// The running app from its first moment on. The databases are checked and opened on a thread beside it;
// whoever asks for what that brings waits for it.
class Session {
  public:
    Session(Setup setup, platform::Desktop& desktop, base::Events events);
    ~Session();
    Session(const Session&) = delete;

    const std::filesystem::path& folder() const { return setup_.folder; }            // the profile's
    const std::filesystem::path& data_folder() const { return setup_.data_folder; }  // shared by all profiles

    // The front end's own state: there early, also when the workspace cannot be opened. Null when not even
    // that could be opened.
    store::LocalState* state();

    // The open workspace; null when it could not be opened.
    Services* services();

    StartupStatus status();

    // When the workspace passed its check; nothing before, and when it did not. Never waits.
    std::optional<std::int64_t> checked_at();

    platform::Desktop& desktop;
    const base::Events events;

  private:
    void open();
    void open_databases(StartupStatus& status, std::unique_ptr<Services>& services);

    Setup setup_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::unique_ptr<store::LocalState> state_ GUARDED_BY(mutex_);
    std::unique_ptr<Services> services_ GUARDED_BY(mutex_);
    std::optional<std::int64_t> checked_at_ GUARDED_BY(mutex_);
    bool is_open_ GUARDED_BY(mutex_) = false;  // all of the above is as it will stay
    std::jthread opener_;
};

}  // namespace app
