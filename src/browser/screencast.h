#pragma once

#include <atomic>

#include "base/guarded.h"
#include "browser/devtools.h"

namespace browser {

// The newest picture of the active tab that the browser has sent.
class Screencast {
  public:
    // `on_frame` is called with the number of each new picture.
    explicit Screencast(std::function<void(std::int64_t number)> on_frame) : on_frame_(std::move(on_frame)) {}

    void receive_frame(DevTools& devtools, const Json& frame);
    std::string png() const;

    // Call update_frame_interval() after each `check_interval`; if it returns true, restart the screencast
    // with the new frame_interval(). An animated page sends more pictures than anyone can see, which takes
    // most of a CPU core, so every second one is skipped. Once the page is still, none is skipped, so that
    // the last one arrives.
    static constexpr std::chrono::milliseconds check_interval{80};
    bool update_frame_interval();
    int frame_interval() const { return frame_interval_; }

    // Whether the front end has stopped loading the pictures.
    bool is_unwatched() const { return frames_since_load_ > 600; }

  private:
    const std::function<void(std::int64_t)> on_frame_;
    mutable std::mutex mutex_;
    std::string png_ GUARDED_BY(mutex_);
    std::int64_t number_ GUARDED_BY(mutex_) = 0;
    std::atomic<int> new_frames_ = 0;  // pictures since the last check
    int busy_intervals_ = 0;
    int frame_interval_ = 1;
    mutable std::atomic<int> frames_since_load_ = 0;
};

}  // namespace browser
