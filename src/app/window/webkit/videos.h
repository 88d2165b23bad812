#pragma once

#include <webkit2/webkit2.h>

#include "app/window/window.h"

namespace window {

// Lets the pages load videos, and tells them what the addresses of those begin with.
void serve_videos(WebKitWebContext* context, WebKitUserContentManager* content, const Videos& videos);

}  // namespace window
