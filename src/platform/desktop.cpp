#include "platform/desktop.h"

#include "base/time.h"

namespace platform {

void Desktop::notify(const std::string& title, const std::string& body, Json target) {
    notify(title, body);
    const std::lock_guard held{mutex_};
    target_ = std::move(target);
    notified_ = base::now_seconds();
}

Json Desktop::take_notification_target() {
    const std::lock_guard held{mutex_};
    const Json target = std::exchange(target_, nullptr);
    return base::now_seconds() - notified_ <= 90 ? target : Json{};
}

}  // namespace platform
