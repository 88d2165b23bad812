#include "app/window/webkit/desktop_bus.h"

#include <sys/prctl.h>

#include "app/window/webkit/signals.h"

namespace window {
namespace {

constexpr const char* notifications = "org.freedesktop.Notifications";
constexpr const char* notifications_path = "/org/freedesktop/Notifications";
constexpr const char* portal = "org.freedesktop.portal.Desktop";
constexpr const char* portal_path = "/org/freedesktop/portal/desktop";
constexpr const char* portal_settings = "org.freedesktop.portal.Settings";
constexpr const char* appearance = "org.freedesktop.appearance";

using OnReply = std::function<void(GVariant*)>;

// Calls a D-Bus method. `on_reply` receives the answer; it is not called if the call fails or the window is
// closed first.
void call(GDBusConnection* bus, const char* name, const char* path, const char* interface, const char* method,
          GVariant* arguments, GCancellable* cancellable, OnReply on_reply) {
    g_dbus_connection_call(
        bus, name, path, interface, method, arguments, nullptr, G_DBUS_CALL_FLAGS_NONE, -1, cancellable,
        [](GObject* source, GAsyncResult* result, gpointer data) {
            const std::unique_ptr<OnReply> on_reply{static_cast<OnReply*>(data)};
            GVariant* answer = g_dbus_connection_call_finish(G_DBUS_CONNECTION(source), result, nullptr);
            if (!answer) return;
            (*on_reply)(answer);
            g_variant_unref(answer);
        },
        new OnReply{std::move(on_reply)});
}

using OnSignal = std::function<void(const std::string& signal, GVariant* arguments)>;

void subscribe(GDBusConnection* bus, const char* name, const char* interface, const char* path,
               OnSignal on_signal) {
    g_dbus_connection_signal_subscribe(
        bus, name, interface, nullptr, path, nullptr, G_DBUS_SIGNAL_FLAGS_NONE,
        [](GDBusConnection*, const gchar*, const gchar*, const gchar*, const gchar* signal,
           GVariant* arguments,
           gpointer on_signal) { (*static_cast<OnSignal*>(on_signal))(signal, arguments); },
        new OnSignal{std::move(on_signal)},
        [](gpointer on_signal) { delete static_cast<OnSignal*>(on_signal); });
}

// Makes the process dumpable while it exists. At the first call, the portal identifies the caller through
// /proc, which it can only read for dumpable processes.
class DumpableProcess {
  public:
    DumpableProcess() { ::prctl(PR_SET_DUMPABLE, 1); }
    ~DumpableProcess() { ::prctl(PR_SET_DUMPABLE, 0); }
    DumpableProcess(const DumpableProcess&) = delete;
};

}  // namespace

void DesktopBus::connect(Handlers handlers) {
    handlers_ = std::move(handlers);
    cancellable_ = g_cancellable_new();
    g_bus_get(
        G_BUS_TYPE_SESSION, cancellable_,
        [](GObject*, GAsyncResult* result, gpointer self) {
            GDBusConnection* bus = g_bus_get_finish(result, nullptr);
            if (!bus) return;
            auto& desktop = *static_cast<DesktopBus*>(self);
            desktop.bus_ = bus;
            g_dbus_connection_set_exit_on_close(bus, FALSE);
            desktop.watch_notifications();
            desktop.watch_color_scheme();
        },
        this);
}

DesktopBus::~DesktopBus() {
    if (cancellable_) g_cancellable_cancel(cancellable_);
    g_clear_object(&cancellable_);
    g_clear_object(&bus_);
}

void DesktopBus::watch_notifications() {
    // GNOME sends no activation token with the default action. For notifications without an action, it brings
    // the window to the front itself.
    call(bus_, notifications, notifications_path, notifications, "GetServerInformation", nullptr,
         cancellable_, [this](GVariant* answer) {
             const char* name = nullptr;
             g_variant_get_child(answer, 0, "&s", &name);
             raises_window_ = std::string_view{name} == "gnome-shell";
         });
    subscribe(bus_, notifications, notifications, notifications_path,
              [this](const std::string& signal, GVariant* arguments) {
                  guint id = 0;
                  g_variant_get_child(arguments, 0, "u", &id);
                  if (!notification_ids_.contains(id)) return;
                  if (signal == "NotificationClosed") notification_ids_.erase(id);
                  if (signal == "ActivationToken") {
                      const char* token = nullptr;
                      g_variant_get_child(arguments, 1, "&s", &token);
                      token_ = token;
                  }
                  if (signal == "ActionInvoked") handlers_.clicked(std::exchange(token_, {}));
              });
}

void DesktopBus::watch_color_scheme() {
    subscribe(bus_, portal, portal_settings, portal_path,
              [this](const std::string& signal, GVariant* arguments) {
                  if (signal != "SettingChanged") return;
                  const char *group = nullptr, *key = nullptr;
                  GVariant* value = nullptr;
                  g_variant_get(arguments, "(&s&sv)", &group, &key, &value);
                  if (std::string_view{group} == appearance && std::string_view{key} == "color-scheme")
                      apply_color_scheme(value);
                  g_variant_unref(value);
              });
    call(bus_, portal, portal_path, portal_settings, "Read",
         g_variant_new("(ss)", appearance, "color-scheme"), cancellable_,
         [this, dumpable = std::make_shared<DumpableProcess>()](GVariant* answer) {
             apply_color_scheme(g_variant_get_child_value(answer, 0));
         });
}

// `value` is 1 for dark, 2 for light, anything else for no preference. Old portals wrap it in two variants.
void DesktopBus::apply_color_scheme(GVariant* value) {
    if (g_variant_is_of_type(value, G_VARIANT_TYPE_VARIANT)) {
        GVariant* inner = g_variant_get_variant(value);
        apply_color_scheme(inner);
        g_variant_unref(inner);
    } else if (g_variant_is_of_type(value, G_VARIANT_TYPE_UINT32)) {
        const guint32 preference = g_variant_get_uint32(value);
        handlers_.dark(preference == 1 || preference == 2 ? std::optional{preference == 1} : std::nullopt);
    }
}

void DesktopBus::notify(const std::string& title, const std::string& body) {
    if (!bus_) return;
    const Text escaped{g_markup_escape_text(body.c_str(), -1)};
    GVariantBuilder actions, hints;
    g_variant_builder_init(&actions, G_VARIANT_TYPE("as"));
    if (!raises_window_) {
        g_variant_builder_add(&actions, "s", "default");
        g_variant_builder_add(&actions, "s", "");
    }
    g_variant_builder_init(&hints, G_VARIANT_TYPE("a{sv}"));
    g_variant_builder_add(&hints, "{sv}", "desktop-entry", g_variant_new_string(g_get_prgname()));
    call(bus_, notifications, notifications_path, notifications, "Notify",
         g_variant_new("(susssasa{sv}i)", "Tavrel", 0u, "", title.c_str(), escaped.get(), &actions, &hints,
                       -1),
         cancellable_, [this](GVariant* answer) {
             guint id = 0;
             g_variant_get(answer, "(u)", &id);
             notification_ids_.insert(id);
         });
}

}  // namespace window
