#include "app/window/webkit/event_batcher.h"

#include <utility>

namespace window {
namespace {

constexpr guint frame_ms = 16;
constexpr std::size_t max_buffered_bytes = 64 << 20;

constexpr const char* dispatch =
    "for (const detail of JSON.parse(batch)) window.dispatchEvent(new CustomEvent('tavrel-event', { detail "
    "}))";

}  // namespace

EventBatcher::~EventBatcher() {
    if (frame_timer_) g_source_remove(frame_timer_);
}

void EventBatcher::add(std::string detail) {
    // Limits the memory if the page never comes back. A page that does loads its state again.
    if (!view_ && batch_.size() + detail.size() > max_buffered_bytes) batch_.clear();
    batch_ += batch_.empty() ? '[' : ',';
    batch_ += detail;
    if (view_ && !frame_timer_) send();
}

void EventBatcher::resume(WebKitWebView* view) {
    view_ = view;
    if (!batch_.empty() && !frame_timer_) send();
}

void EventBatcher::pause() {
    view_ = nullptr;
}

void EventBatcher::send() {
    const auto batch = std::exchange(batch_, {}) + "]";
    GVariantDict arguments;
    g_variant_dict_init(&arguments, nullptr);
    g_variant_dict_insert(&arguments, "batch", "s", batch.c_str());
    webkit_web_view_call_async_javascript_function(view_, dispatch, -1, g_variant_dict_end(&arguments),
                                                   nullptr, nullptr, nullptr, nullptr, nullptr);
    frame_timer_ = g_timeout_add(
        frame_ms,
        [](gpointer self) -> gboolean {
            auto& events = *static_cast<EventBatcher*>(self);
            events.frame_timer_ = 0;
            if (events.view_ && !events.batch_.empty()) events.send();
            return G_SOURCE_REMOVE;
        },
        this);
}

}  // namespace window
