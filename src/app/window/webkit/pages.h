#pragma once

#include <webkit2/webkit2.h>

#include "app/window/shell.h"

namespace window {

// Serves the app's own pages under their own scheme.
void serve_pages(WebKitWebContext* context, Program& program);

}  // namespace window
