#include "app/window/webkit/events.h"

#include <utility>

namespace window {
namespace {

constexpr guint frame_ms = 16;
constexpr std::size_t most_waiting = 64 << 20;

constexpr const char* dispatch =
    "for (const detail of JSON.parse(batch)) window.dispatchEvent(new CustomEvent('tavrel-event', { detail "
    "}))";

}  // namespace

Events::~Events() {
    if (pause_) g_source_remove(pause_);
}

void Events::add(std::string detail) {
    // Limits the memory if the page never comes back. A page that does loads its state again.
    if (!view_ && batch_.size() + detail.size() > most_waiting) batch_.clear();
    batch_ += batch_.empty() ? '[' : ',';
    batch_ += detail;
    if (view_ && !pause_) send();
}

void Events::start(WebKitWebView* view) {
    view_ = view;
    if (!batch_.empty() && !pause_) send();
}

void Events::wait() {
    view_ = nullptr;
}

void Events::send() {
    const auto batch = std::exchange(batch_, {}) + "]";
    GVariantDict arguments;
    g_variant_dict_init(&arguments, nullptr);
    g_variant_dict_insert(&arguments, "batch", "s", batch.c_str());
    webkit_web_view_call_async_javascript_function(view_, dispatch, -1, g_variant_dict_end(&arguments),
                                                   nullptr, nullptr, nullptr, nullptr, nullptr);
    pause_ = g_timeout_add(
        frame_ms,
        [](gpointer self) -> gboolean {
            auto& events = *static_cast<Events*>(self);
            events.pause_ = 0;
            if (events.view_ && !events.batch_.empty()) events.send();
            return G_SOURCE_REMOVE;
        },
        this);
}

}  // namespace window
