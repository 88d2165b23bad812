#pragma once

#include <atomic>

#include "base/guarded.h"
#include "browser/devtools.h"

namespace browser {

// What the person sees of the page in front: the newest of the pictures that the browser sends.
class Picture {
  public:
    // `changed` is told the number of each new one.
    explicit Picture(std::function<void(std::int64_t number)> changed) : changed_(std::move(changed)) {}

    void take(DevTools& devtools, const Json& frame);
    std::string png() const;

    // A page that moves sends more pictures than anybody sees, which costs most of a core: every second one
    // will do. Once it rests, its last one counts. Asked after each such pause; true: begin anew at this
    // pace.
    static constexpr std::chrono::milliseconds pause{80};
    bool changes_pace();
    int pace() const { return pace_; }

    // The page that showed them is gone.
    bool is_unseen() const { return unseen_ > 600; }

  private:
    const std::function<void(std::int64_t)> changed_;
    mutable std::mutex mutex_;
    std::string png_ GUARDED_BY(mutex_);
    std::int64_t number_ GUARDED_BY(mutex_) = 0;
    std::atomic<int> came_ = 0;  // since the last pause
    int pauses_in_motion_ = 0;
    int pace_ = 1;
    mutable std::atomic<int> unseen_ = 0;
};

}  // namespace browser
