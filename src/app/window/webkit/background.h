#pragma once

#include <filesystem>
#include <webkit2/webkit2.h>

namespace window {

// The page names its colour in <meta name="theme-color">. The next start paints the window with it until the
// page is there, so that nobody sees a white flash in the dark.
void paint_background(GtkWindow* window, WebKitWebView* view, const std::filesystem::path& storage);
void remember_background(WebKitWebView* view, const std::filesystem::path& storage);

}  // namespace window
