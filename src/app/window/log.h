#pragma once

#include <chrono>
#include <filesystem>
#include <mutex>
#include <string_view>
#include <vector>

namespace window {

// Adds a line to the profile's window.log, which keeps the newest 500. Never fails.
void add_log_line(const std::filesystem::path& log, std::string_view message);

// Limits how often a failing page is reloaded.
class ReloadLimiter {
  public:
    using TimePoint = std::chrono::steady_clock::time_point;

    // Whether the page may be reloaded once more. Counts the reload if so.
    bool allow(TimePoint now);

  private:
    std::vector<TimePoint> recent_;
};

}  // namespace window
