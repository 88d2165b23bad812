#pragma once

#include <functional>
#include <gio/gio.h>
#include <optional>
#include <set>
#include <string>

namespace window {

// What the desktop offers over D-Bus. A machine without it lacks notifications and nothing else.
class Desktop {
  public:
    ~Desktop();

    struct Handlers {
        std::function<void(const std::string& token)>
            clicked;  // a notification; the token permits to take the focus
        std::function<void(std::optional<bool>)>
            dark;  // what the desktop prefers, if anything: at first and at each change
    };
    void connect(Handlers handlers);

    void notify(const std::string& title, const std::string& body);

  private:
    void follow_notifications();
    void follow_colours();
    void colour_scheme(GVariant* value);

    Handlers handlers_;
    GCancellable* end_ = nullptr;
    GDBusConnection* bus_ = nullptr;
    std::set<guint> shown_;
    std::string token_;
    bool brings_to_front_ = false;
};

}  // namespace window
