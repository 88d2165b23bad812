#include "app/window/webkit/drops.h"

#include <nlohmann/json.hpp>

#include "app/window/webkit/signals.h"

namespace window {
namespace {

using Json = nlohmann::json;

const GdkAtom file_list = gdk_atom_intern_static_string("text/uri-list");

bool brings_files(GdkDragContext* drag) {
    return !gtk_drag_get_source_widget(drag) && g_list_find(gdk_drag_context_list_targets(drag), file_list);
}

Json paths_of(char** addresses) {
    auto paths = Json::array();
    for (char** address = addresses; address && *address; ++address)
        if (const Text path{g_filename_from_uri(*address, nullptr, nullptr)}) paths.push_back(path.get());
    return paths;
}

Json paths_in(GtkSelectionData* data) {
    char** const addresses = gtk_selection_data_get_uris(data);
    Json paths = paths_of(addresses);
    g_strfreev(addresses);
    return paths;
}

gint member(JSCValue* object, const char* name) {
    return jsc_value_to_int32(Object<JSCValue>{jsc_value_object_get_property(object, name)}.get());
}

class Drops {
  public:
    Drops(GtkWidget* view, std::function<void(std::string)> emit) : view_(view), emit_(std::move(emit)) {}
    ~Drops() {
        if (leaving_) g_source_remove(leaving_);
    }

    // The next functions handle only drags with files from other programs. The view handles the rest.
    gboolean move(GdkDragContext* drag, gint x, gint y, guint time) {
        if (!brings_files(drag)) return FALSE;
        const bool is_elsewhere = x != x_ || y != y_;
        x_ = x;
        y_ = y;
        if (drag != drag_) {
            drag_ = drag;
            paths_ = nullptr;
            gtk_drag_get_data(view_, drag, file_list, time);
        }
        if (paths_.is_array() && paths_.empty()) return FALSE;
        if (paths_.is_array() && is_elsewhere) tell("tavrel:drag-over");
        gdk_drag_status(drag, GDK_ACTION_COPY, time);
        return TRUE;
    }

    void receive(GdkDragContext* drag, GtkSelectionData* data) {
        if (drag != drag_ || !paths_.is_null()) return;
        g_signal_stop_emission_by_name(view_, "drag-data-received");
        paths_ = paths_in(data);
        if (!paths_.empty()) tell("tavrel:drag-enter");
    }

    gboolean drop(GdkDragContext* drag, gint x, gint y, guint time) {
        if (drag != drag_ || paths_.empty()) return FALSE;
        stop_leaving();
        x_ = x;
        y_ = y;
        tell("tavrel:drag-drop");
        gtk_drag_finish(drag, TRUE, FALSE, time);
        drag_ = nullptr;
        return TRUE;
    }

    // Sends the page the files that were copied in a file manager, as if they were dropped at `place`.
    void paste(JSCValue* place) {
        x_ = member(place, "x");
        y_ = member(place, "y");
        gtk_clipboard_request_uris(
            gtk_clipboard_get(GDK_SELECTION_CLIPBOARD),
            [](GtkClipboard*, char** addresses, gpointer self) {
                auto& drops = *static_cast<Drops*>(self);
                drops.paths_ = paths_of(addresses);
                if (!drops.paths_.empty()) drops.tell("tavrel:drag-drop");
            },
            this);
    }

    // GTK also emits "drag-leave" before each drop. So the page is told later, unless a drop follows.
    void leave(GdkDragContext* drag) {
        if (drag != drag_ || paths_.empty()) return;
        stop_leaving();
        g_signal_stop_emission_by_name(view_, "drag-leave");
        leaving_ = g_idle_add(
            [](gpointer self) -> gboolean {
                auto& drops = *static_cast<Drops*>(self);
                drops.leaving_ = 0;
                drops.drag_ = nullptr;
                drops.tell("tavrel:drag-leave");
                return G_SOURCE_REMOVE;
            },
            this);
    }

  private:
    void tell(const char* event) {
        const Json detail{{"event", event}, {"payload", {{"paths", paths_}, {"x", x_}, {"y", y_}}}};
        emit_(detail.dump(-1, ' ', false, Json::error_handler_t::replace));
    }

    void stop_leaving() {
        if (leaving_) g_source_remove(std::exchange(leaving_, 0));
    }

    GtkWidget* view_;
    std::function<void(std::string)> emit_;
    GdkDragContext* drag_ = nullptr;
    Json paths_;  // null until the other program has sent them
    gint x_ = 0;  // position of the pointer on the page
    gint y_ = 0;
    guint leaving_ = 0;
};

}  // namespace

void follow_dropped_files(WebKitWebView* view, std::function<void(std::string detail)> emit) {
    const auto drops = std::make_shared<Drops>(GTK_WIDGET(view), std::move(emit));
    on<gboolean(GdkDragContext*, gint, gint, guint)>(
        view, "drag-motion",
        [drops](GdkDragContext* drag, gint x, gint y, guint time) { return drops->move(drag, x, y, time); });
    on<void(GdkDragContext*, gint, gint, GtkSelectionData*, guint, guint)>(
        view, "drag-data-received",
        [drops](GdkDragContext* drag, gint, gint, GtkSelectionData* data, guint, guint) {
            drops->receive(drag, data);
        });
    on<gboolean(GdkDragContext*, gint, gint, guint)>(
        view, "drag-drop",
        [drops](GdkDragContext* drag, gint x, gint y, guint time) { return drops->drop(drag, x, y, time); });
    on<void(GdkDragContext*, guint)>(view, "drag-leave",
                                     [drops](GdkDragContext* drag, guint) { drops->leave(drag); });
    WebKitUserContentManager* const content = webkit_web_view_get_user_content_manager(view);
    on<void(WebKitJavascriptResult*)>(content, "script-message-received::paste",
                                      [drops](WebKitJavascriptResult* message) {
                                          drops->paste(webkit_javascript_result_get_js_value(message));
                                      });
    webkit_user_content_manager_register_script_message_handler(content, "paste");
}

}  // namespace window
