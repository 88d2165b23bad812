#pragma once

#include <functional>
#include <string>
#include <webkit2/webkit2.h>

namespace window {

// Files that are dragged over the view from another program: the page learns their paths through events,
// which it could not get from its own drag events. Everything else that is dragged stays with the page.
void follow_dropped_files(WebKitWebView* view, std::function<void(std::string detail)> emit);

}  // namespace window
