#pragma once

#include <functional>
#include <string>
#include <webkit2/webkit2.h>

namespace window {

// Sends the page events with the paths of files that are dragged over it from other programs. Its own drag
// events don't contain the paths. The page handles all other drags itself. Files that the user pastes arrive
// in the same way.
void forward_dropped_files(WebKitWebView* view, std::function<void(std::string detail)> emit);

}  // namespace window
