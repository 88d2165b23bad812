#pragma once

#include <webkit2/webkit2.h>

#include "app/window/shell.h"

namespace window {

// Serves the app's own pages under their own scheme.
void serve_pages(WebKitWebContext* context, Program& program);

// Registers a URI scheme of the app from which pages may fetch.
void register_scheme(WebKitWebContext* context, const char* scheme, WebKitURISchemeRequestCallback serve,
                     gpointer data);
void respond(WebKitURISchemeRequest* request, assets::Response response);

}  // namespace window
