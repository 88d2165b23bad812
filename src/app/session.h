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
#include "store/local_state.h"

namespace app {

// The running app. A thread of its own checks and opens the databases; functions that return them wait for
// it.
class Session {
  public:
    Session(Setup setup, platform::Desktop& desktop, base::Events events);
    ~Session();
    Session(const Session&) = delete;

    const std::filesystem::path& folder() const { return setup_.folder; }            // of the profile
    const std::filesystem::path& data_folder() const { return setup_.data_folder; }  // shared by all profiles

    // Returns the front end's local state. It is available early, and even if the workspace can't be opened.
    // null if the state itself can't be opened.
    store::LocalState* local_state();

    // Returns the services of the open workspace, null if it could not be opened.
    Services* services();

    StartupStatus status();

    // Returns when the workspace passed its check. nullopt before that, and if it failed. Never waits.
    std::optional<std::int64_t> checked_at();

    platform::Desktop& desktop;
    const base::Events events;

  private:
    void open();
    void open_databases(StartupStatus& status, std::unique_ptr<Services>& services);

    Setup setup_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::unique_ptr<store::LocalState> local_state_ GUARDED_BY(mutex_);
    std::unique_ptr<Services> services_ GUARDED_BY(mutex_);
    std::optional<std::int64_t> checked_at_ GUARDED_BY(mutex_);
    bool is_open_ GUARDED_BY(mutex_) = false;  // the members above no longer change
    std::jthread opener_;
};

}  // namespace app
