#include "app/window/webkit/drops.h"

#include <nlohmann/json.hpp>

#include "app/window/webkit/signals.h"

namespace window {
namespace {

using Json = nlohmann::json;

const GdkAtom file_list = gdk_atom_intern_static_string("text/uri-list");

bool contains_files(GdkDragContext* drag) {
    return !gtk_drag_get_source_widget(drag) && g_list_find(gdk_drag_context_list_targets(drag), file_list);
}

Json paths_of(char** uris) {
    auto paths = Json::array();
    for (char** uri = uris; uri && *uri; ++uri)
        if (const Text path{g_filename_from_uri(*uri, nullptr, nullptr)}) paths.push_back(path.get());
    return paths;
}

Json paths_in(GtkSelectionData* data) {
    char** const uris = gtk_selection_data_get_uris(data);
    Json paths = paths_of(uris);
    g_strfreev(uris);
    return paths;
}

gint member(JSCValue* object, const char* name) {
    return jsc_value_to_int32(Object<JSCValue>{jsc_value_object_get_property(object, name)}.get());
}

class DropTarget {
  public:
    DropTarget(GtkWidget* view, std::function<void(std::string)> emit)
        : view_(view), emit_(std::move(emit)) {}
    ~DropTarget() {
        if (leave_timer_) g_source_remove(leave_timer_);
    }

    // The next functions handle only drags with files from other programs. The view handles the rest.
    gboolean move(GdkDragContext* drag, gint x, gint y, guint time) {
        if (!contains_files(drag)) return FALSE;
        const bool has_moved = x != x_ || y != y_;
        x_ = x;
        y_ = y;
        if (drag != drag_) {
            drag_ = drag;
            paths_ = nullptr;
            gtk_drag_get_data(view_, drag, file_list, time);
        }
        if (paths_.is_array() && paths_.empty()) return FALSE;
        if (paths_.is_array() && has_moved) send_event("tavrel:drag-over");
        gdk_drag_status(drag, GDK_ACTION_COPY, time);
        return TRUE;
    }

    void receive(GdkDragContext* drag, GtkSelectionData* data) {
        if (drag != drag_ || !paths_.is_null()) return;
        g_signal_stop_emission_by_name(view_, "drag-data-received");
        paths_ = paths_in(data);
        if (!paths_.empty()) send_event("tavrel:drag-enter");
    }

    gboolean drop(GdkDragContext* drag, gint x, gint y, guint time) {
        if (drag != drag_ || paths_.empty()) return FALSE;
        cancel_leave();
        x_ = x;
        y_ = y;
        send_event("tavrel:drag-drop");
        gtk_drag_finish(drag, TRUE, FALSE, time);
        drag_ = nullptr;
        return TRUE;
    }

    // Sends the page the files that were copied in a file manager, as if they were dropped at `position`.
    void paste(JSCValue* position) {
        x_ = member(position, "x");
        y_ = member(position, "y");
        gtk_clipboard_request_uris(
            gtk_clipboard_get(GDK_SELECTION_CLIPBOARD),
            [](GtkClipboard*, char** uris, gpointer self) {
                auto& target = *static_cast<DropTarget*>(self);
                target.paths_ = paths_of(uris);
                if (!target.paths_.empty()) target.send_event("tavrel:drag-drop");
            },
            this);
    }

    // GTK also emits "drag-leave" before each drop. So the page is told later, unless a drop follows.
    void leave(GdkDragContext* drag) {
        if (drag != drag_ || paths_.empty()) return;
        cancel_leave();
        g_signal_stop_emission_by_name(view_, "drag-leave");
        leave_timer_ = g_idle_add(
            [](gpointer self) -> gboolean {
                auto& target = *static_cast<DropTarget*>(self);
                target.leave_timer_ = 0;
                target.drag_ = nullptr;
                target.send_event("tavrel:drag-leave");
                return G_SOURCE_REMOVE;
            },
            this);
    }

  private:
    void send_event(const char* event) {
        const Json detail{{"event", event}, {"payload", {{"paths", paths_}, {"x", x_}, {"y", y_}}}};
        emit_(detail.dump(-1, ' ', false, Json::error_handler_t::replace));
    }

    void cancel_leave() {
        if (leave_timer_) g_source_remove(std::exchange(leave_timer_, 0));
    }

    GtkWidget* view_;
    std::function<void(std::string)> emit_;
    GdkDragContext* drag_ = nullptr;
    Json paths_;  // null until the other program has sent them
    gint x_ = 0;  // position of the pointer on the page
    gint y_ = 0;
    guint leave_timer_ = 0;
};

}  // namespace

void forward_dropped_files(WebKitWebView* view, std::function<void(std::string detail)> emit) {
    const auto target = std::make_shared<DropTarget>(GTK_WIDGET(view), std::move(emit));
    on<gboolean(GdkDragContext*, gint, gint, guint)>(
        view, "drag-motion", [target](GdkDragContext* drag, gint x, gint y, guint time) {
            return target->move(drag, x, y, time);
        });
    on<void(GdkDragContext*, gint, gint, GtkSelectionData*, guint, guint)>(
        view, "drag-data-received",
        [target](GdkDragContext* drag, gint, gint, GtkSelectionData* data, guint, guint) {
            target->receive(drag, data);
        });
    on<gboolean(GdkDragContext*, gint, gint, guint)>(
        view, "drag-drop", [target](GdkDragContext* drag, gint x, gint y, guint time) {
            return target->drop(drag, x, y, time);
        });
    on<void(GdkDragContext*, guint)>(view, "drag-leave",
                                     [target](GdkDragContext* drag, guint) { target->leave(drag); });
    WebKitUserContentManager* const content = webkit_web_view_get_user_content_manager(view);
    on<void(WebKitJavascriptResult*)>(content, "script-message-received::paste",
                                      [target](WebKitJavascriptResult* message) {
                                          target->paste(webkit_javascript_result_get_js_value(message));
                                      });
    webkit_user_content_manager_register_script_message_handler(content, "paste");
}

}  // namespace window
