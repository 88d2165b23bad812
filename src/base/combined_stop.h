#pragma once

#include <functional>
#include <stop_token>

namespace base {

// Stop token that is triggered by either of two others, such as the app's shutdown and a cancellation by the
// user.
class CombinedStop {
  public:
    CombinedStop(const std::stop_token& one, const std::stop_token& other)
        : one_{one, [this] { source_.request_stop(); }}, other_{other, [this] { source_.request_stop(); }} {}

    std::stop_token token() const { return source_.get_token(); }

  private:
    std::stop_source source_;
    std::stop_callback<std::function<void()>> one_, other_;
};

}  // namespace base
