#pragma once

#include <mutex>

#include "browser/devtools.h"
#include "platform/child.h"
#include "platform/output_tail.h"

namespace browser {

// A page that nobody sees is laid out for this size at least.
inline constexpr int usual_width = 1100, usual_height = 760;

// A running browser that shows its windows to nobody. It ends with this object, and gently: what it has just
// learned, such as a sign-in, is on the disk then. When the app dies it ends by itself, too.
class Chromium {
  public:
    // `scale`: how many points of the screen make one of a page. Fails with the browser's reason.
    Chromium(const std::filesystem::path& program, const std::filesystem::path& profile, double scale,
             DevTools::Hear hear);
    ~Chromium();

    void end();  // whoever still speaks with it is told

    const std::shared_ptr<DevTools>& devtools() const { return devtools_; }

  private:
    std::once_flag ended_;
    std::optional<platform::Child> process_;
    std::optional<platform::OutputTail> output_, errors_;
    std::shared_ptr<DevTools> devtools_;
};

}  // namespace browser
