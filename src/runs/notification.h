#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/background.h"
#include "store/profile.h"

namespace runs {

// Shows it on the desktop, unless the person is looking at the app or wants no notifications. `target` says
// where the front end goes when it is clicked. While the app is locked it says nothing but that there is
// something, or with `is_end` that an agent has finished. Never fails.
void notify(store::Profile& profile, const std::string& title, const std::string& body, Json target,
            bool is_end = false);
void set_lock(std::function<bool()> is_locked);

// Tells that a task has ended, with the beginning of its answer.
void announce_end(store::Profile& profile, const Json& task);

// Tells that its agent, or its schedule, may begin or go on only when the person allows that.
void announce_question(store::Profile& profile, const Json& task);

// Tells that its agent can't go on by itself. `why` is one of the localised texts.
void announce_need(store::Profile& profile, const Json& task, const char* why);

// Says what kind of failure it was (why_failed.h) and what to do.
std::string failure_text(std::string_view language, std::string_view kind);

// For notifications, where no page puts the sentence of a failure into the person's language: its kind.
std::string told_outside(std::string_view language, std::string_view failure);

// While it lives it tells the person that the run waits for approvals. As long as one of those waits, they
// know it: what is asked meanwhile stands beside it.
class ApprovalReminder {
  public:
    using Questions = std::function<std::vector<std::string>(std::string_view run)>;  // their ids
    ApprovalReminder(store::Profile& profile, const Json& task, Questions questions,
                     std::chrono::milliseconds between_looks);

  private:
    base::Background background_;
};

}  // namespace runs
