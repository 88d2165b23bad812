#pragma once

#include <chrono>
#include <functional>
#include <stop_token>
#include <thread>
#include <vector>

namespace base {

// Runs background tasks, each on its own thread. An exception ends only the current round. The destructor
// requests all threads to stop and waits for them.
class Background {
  public:
    using Work = std::function<void(const std::stop_token& stop)>;

    Background() = default;
    ~Background();
    Background(const Background&) = delete;

    void once(Work work);
    void every(std::chrono::milliseconds pause, Work work);  // immediately, then after each pause
    // Runs `work` immediately, then again whenever the returned function was called meanwhile. That function
    // may outlive this object.
    [[nodiscard]] std::function<void()> on_demand(Work work);

  private:
    std::vector<std::jthread> threads_;
};

// Returns false if a stop is requested before the time is over.
bool wait(std::chrono::milliseconds time, const std::stop_token& stop);

}  // namespace base
