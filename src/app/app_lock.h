#pragma once

#include <atomic>
#include <string_view>

#include "base/json.h"

namespace platform {
class Desktop;
}
namespace store {
class Workspace;
}

namespace app {

// The app lock: hides the pages until the user proves their identity to the operating system. It only
// protects what is shown, not the data in the store. It never locks if the system can't ask the user.
class AppLock {
  public:
    // All return {enabled, idleMinutes, locked, available}.
    Json status(store::Workspace& workspace, platform::Desktop& desktop);
    Json lock(store::Workspace& workspace, platform::Desktop& desktop);
    Json unlock(store::Workspace& workspace, platform::Desktop& desktop);
    Json set(store::Workspace& workspace, platform::Desktop& desktop, const Json& requested);

  private:
    std::atomic<bool> is_unlocked_ = false;
};

}  // namespace app
