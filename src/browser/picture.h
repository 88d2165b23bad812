#pragma once

#include <atomic>

#include "base/guarded.h"
#include "browser/devtools.h"

namespace browser {

// The newest picture of the active tab that the browser has sent.
class Picture {
  public:
    // `changed` is called with the number of each new picture.
    explicit Picture(std::function<void(std::int64_t number)> changed) : changed_(std::move(changed)) {}

    void take(DevTools& devtools, const Json& frame);
    std::string png() const;

    // Call changes_pace() after each `pause`; if it returns true, restart the screencast with the new pace().
    // An animated page sends more pictures than anyone can see, which takes most of a CPU core, so every
    // second one is skipped. Once the page is still, none is skipped, so that the last one arrives.
    static constexpr std::chrono::milliseconds pause{80};
    bool changes_pace();
    int pace() const { return pace_; }

    // Whether the front end has stopped loading the pictures.
    bool is_unseen() const { return unseen_ > 600; }

  private:
    const std::function<void(std::int64_t)> changed_;
    mutable std::mutex mutex_;
    std::string png_ GUARDED_BY(mutex_);
    std::int64_t number_ GUARDED_BY(mutex_) = 0;
    std::atomic<int> came_ = 0;  // pictures since the last pause
    int pauses_in_motion_ = 0;
    int pace_ = 1;
    mutable std::atomic<int> unseen_ = 0;
};

}  // namespace browser
