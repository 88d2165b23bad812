#pragma once

#include <algorithm>
#include <condition_variable>
#include <mutex>

#include "app/run_steps.h"
#include "store/profile.h"
#include "store/test_workspace.h"

// A desktop without a user, which records its notifications.
class NoDesktop : public platform::Desktop {
  public:
    bool open(const std::string&) override { return false; }
    bool reveal(const std::filesystem::path&) override { return false; }
    using Desktop::notify;
    void notify(const std::string& title, const std::string& body) override {
        const std::lock_guard lock{mutex_};
        shown_.push_back(title + ": " + body);
    }
    std::vector<std::filesystem::path> choose(const platform::FileDialog&) override { return {}; }

    std::vector<std::string> notifications() {
        const std::lock_guard lock{mutex_};
        return shown_;
    }

  private:
    std::mutex mutex_;
    std::vector<std::string> shown_;
};

// An open profile that records its events.
class TestProfile : public TestWorkspace {
  public:
    TestProfile() { app::register_run_steps(); }

    // Waits for an event with this status of the task and returns it.
    Json wait_for(std::string_view id, std::string_view status) {
        std::unique_lock lock{mutex_};
        Json found;
        const auto has_arrived = [&] {
            return std::any_of(events_.begin(), events_.end(), [&](const Json& event) {
                if (!base::text_equals(event, "id", id) || !base::text_equals(event, "status", status))
                    return false;
                found = event;
                return true;
            });
        };
        event_received_.wait_for(lock, std::chrono::seconds{60}, has_arrived);
        return found;
    }
    std::vector<Json> events() {
        const std::lock_guard lock{mutex_};
        return events_;
    }

    NoDesktop desktop;
    store::ActiveWork active;
    store::Profile profile{folder.path, *workspace, desktop, active,
                           [this](std::string_view, const Json& payload) {
                               {
                                   const std::lock_guard lock{mutex_};
                                   events_.push_back(payload);
                               }
                               event_received_.notify_all();
                           }};

  private:
    std::mutex mutex_;
    std::condition_variable event_received_;
    std::vector<Json> events_;
};
