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

// The person's own lock on the window: pages stay hidden until they prove to the system who they are. It
// guards what is shown; nothing in the store is withheld by it. Where the system cannot ask them, it never
// locks.
class Lock {
  public:
    // All give {enabled, idleMinutes, locked, available}.
    Json status(store::Workspace& workspace, platform::Desktop& desktop);
    Json lock(store::Workspace& workspace, platform::Desktop& desktop);
    Json unlock(store::Workspace& workspace, platform::Desktop& desktop);
    Json set(store::Workspace& workspace, platform::Desktop& desktop, const Json& wanted);

  private:
    std::atomic<bool> is_unlocked_ = false;
};

}  // namespace app
