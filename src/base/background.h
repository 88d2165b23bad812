#pragma once

#include <chrono>
#include <functional>
#include <stop_token>
#include <thread>
#include <vector>

namespace base {

// What goes on by itself beside everything else, each on a thread of its own. A failure ends the round that
// it came in and nothing more. At the end all are told to stop, and then waited for.
class Background {
  public:
    using Work = std::function<void(const std::stop_token& stop)>;

    Background() = default;
    ~Background();
    Background(const Background&) = delete;

    void once(Work work);
    void every(std::chrono::milliseconds pause, Work work);  // at once, then after each pause
    // At once, then whenever the returned function has been called meanwhile; that may be called for ever.
    [[nodiscard]] std::function<void()> when_asked(Work work);

  private:
    std::vector<std::jthread> threads_;
};

// False when the stop comes first.
bool wait(std::chrono::milliseconds time, const std::stop_token& stop);

}  // namespace base
