#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/background.h"
#include "store/profile.h"

namespace runs {

// Shows a desktop notification, unless the user is looking at the app or has disabled notifications. `target`
// is what the front end opens after a click. While the app is locked, the notification only says that there
// is news, or with `is_end` that an agent has finished. Never throws.
void notify(store::Profile& profile, const std::string& title, const std::string& body, Json target,
            bool is_end = false);
void set_lock_check(std::function<bool()> is_locked);

// Notifies the user that a task has ended, with the beginning of its answer.
void announce_end(store::Profile& profile, const Json& task);

// Notifies the user that the agent or schedule needs their approval to start or continue.
void announce_approval_request(store::Profile& profile, const Json& task);

// Notifies the user that the agent can't continue without them. `why` is the key of a localized text.
void announce_user_needed(store::Profile& profile, const Json& task, const char* why);

// Returns a localized text that describes the kind of failure (failure_cause.h) and what to do.
std::string failure_text(std::string_view language, std::string_view kind);

// Returns the text of a failure for notifications, and for use inside other texts. Only pages can translate
// the message itself, so languages other than English get the text for its kind.
std::string localized_failure(std::string_view language, std::string_view failure);

// Notifies the user while the run waits for approvals, as long as this object exists. While one of the known
// approvals is open, there is no further notification: new ones are shown next to it.
class ApprovalReminder {
  public:
    // Returns the ids of open approvals.
    using OpenApprovals = std::function<std::vector<std::string>(std::string_view run)>;
    ApprovalReminder(store::Profile& profile, const Json& task, OpenApprovals open_approvals,
                     std::chrono::milliseconds interval);

  private:
    base::Background background_;
};

}  // namespace runs
