#pragma once

#include <mutex>

#include "browser/devtools.h"
#include "platform/child.h"
#include "platform/output_tail.h"

namespace browser {

// Minimum size of a hidden page in CSS pixels.
inline constexpr int default_width = 1100, default_height = 760;

// A running browser without visible windows. The destructor closes it gracefully, so that recent data such as
// a sign-in is saved. If the app dies, the browser exits by itself.
class Chromium {
  public:
    // `scale` is the number of screen pixels per CSS pixel. Fails with the browser's error message.
    Chromium(const std::filesystem::path& program, const std::filesystem::path& profile, double scale,
             DevTools::MessageHandler on_message);
    ~Chromium();

    void end();  // notifies everyone who still uses devtools()

    const std::shared_ptr<DevTools>& devtools() const { return devtools_; }

  private:
    std::once_flag ended_;
    std::optional<platform::Child> process_;
    std::optional<platform::OutputTail> output_, errors_;
    std::shared_ptr<DevTools> devtools_;
};

}  // namespace browser
