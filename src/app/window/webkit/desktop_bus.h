#pragma once

#include <functional>
#include <gio/gio.h>
#include <optional>
#include <set>
#include <string>

namespace window {

// Notifications and color scheme of the desktop, over D-Bus. The window works without them.
class DesktopBus {
  public:
    ~DesktopBus();

    struct Handlers {
        // Called for a click on a notification. `token` permits the window to take the focus.
        std::function<void(const std::string& token)> clicked;
        // Called at startup and after each change: whether the desktop prefers dark, nullopt without a
        // preference.
        std::function<void(std::optional<bool>)> dark;
    };
    void connect(Handlers handlers);

    void notify(const std::string& title, const std::string& body);

  private:
    void watch_notifications();
    void watch_color_scheme();
    void apply_color_scheme(GVariant* value);

    Handlers handlers_;
    GCancellable* cancellable_ = nullptr;
    GDBusConnection* bus_ = nullptr;
    std::set<guint> notification_ids_;
    std::string token_;
    bool raises_window_ = false;
};

}  // namespace window
