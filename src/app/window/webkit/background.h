#pragma once

#include <filesystem>
#include <webkit2/webkit2.h>

namespace window {

// Set the window's background until the page has loaded, to avoid a white flash in dark mode. The page names
// its color in <meta name="theme-color">, which is saved for the next start.
void paint_background(GtkWindow* window, WebKitWebView* view, const std::filesystem::path& storage);
void save_background(WebKitWebView* view, const std::filesystem::path& storage);

}  // namespace window
