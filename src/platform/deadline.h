#pragma once

#include <algorithm>
#include <chrono>
#include <optional>
#include <stop_token>
#include <sys/eventfd.h>

#include "base/files.h"

// Helpers for loops around poll().
namespace platform {

class Deadline {
  public:
    explicit Deadline(std::chrono::milliseconds timeout)
        : end_(std::chrono::steady_clock::now() + std::min<std::chrono::milliseconds>(timeout, max_timeout)) {
    }
    bool passed() const { return std::chrono::steady_clock::now() >= end_; }

    // Remaining milliseconds, rounded up so that a loop doesn't spin through the last one.
    int remaining() const {
        const auto rest =
            std::chrono::ceil<std::chrono::milliseconds>(end_ - std::chrono::steady_clock::now());
        return static_cast<int>(std::clamp<std::int64_t>(rest.count(), 0, max_poll));
    }

  private:
    static constexpr std::chrono::hours max_timeout{24 * 365};  // a far longer time would overflow the clock
    static constexpr std::int64_t max_poll = 1'000'000'000;
    std::chrono::steady_clock::time_point end_;
};

// A descriptor that becomes readable when a stop is requested; -1 if the token can't be stopped.
class StopDescriptor {
  public:
    explicit StopDescriptor(const std::stop_token& stop) {
        if (!stop.stop_possible()) return;
        event_.reset(::eventfd(0, EFD_CLOEXEC));
        callback_.emplace(stop, Signal{event_.get()});
    }
    int get() const { return event_.get(); }

  private:
    struct Signal {
        int event;
        void operator()() const { ::eventfd_write(event, 1); }
    };
    base::Descriptor event_;
    std::optional<std::stop_callback<Signal>> callback_;
};

}  // namespace platform
