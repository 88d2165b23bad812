#pragma once

#include <webkit2/webkit2.h>

#include "app/window/window.h"

namespace window {

// Lets pages load videos through the proxy, and tells them how the addresses of videos begin.
void serve_videos(WebKitWebContext* context, WebKitUserContentManager* content, const VideoSource& videos);

}  // namespace window
