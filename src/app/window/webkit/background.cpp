#include "app/window/webkit/background.h"

#include "app/window/webkit/signals.h"

namespace window {
namespace {

std::string color_file(const std::filesystem::path& storage) {
    return storage / "background";
}

GdkRGBA initial_color(GtkWindow* window, const std::filesystem::path& storage) {
    GdkRGBA color{1, 1, 1, 1};
    char* text = nullptr;
    const bool known = g_file_get_contents(color_file(storage).c_str(), &text, nullptr, nullptr) &&
                       gdk_rgba_parse(&color, text);
    g_free(text);
    if (!known)
        gtk_style_context_lookup_color(gtk_widget_get_style_context(GTK_WIDGET(window)), "theme_bg_color",
                                       &color);
    return color;
}

}  // namespace

void paint_background(GtkWindow* window, WebKitWebView* view, const std::filesystem::path& storage) {
    const auto color = initial_color(window, storage);
    webkit_web_view_set_background_color(view, &color);
    const Object<GtkCssProvider> style{gtk_css_provider_new()};
    const Text name{gdk_rgba_to_string(&color)};
    gtk_css_provider_load_from_data(
        style.get(), ("window { background: " + std::string{name.get()} + "; }").c_str(), -1, nullptr);
    gtk_style_context_add_provider(gtk_widget_get_style_context(GTK_WIDGET(window)),
                                   GTK_STYLE_PROVIDER(style.get()), GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
}

void save_background(WebKitWebView* view, const std::filesystem::path& storage) {
    GdkRGBA color;
    if (!webkit_web_view_get_theme_color(view, &color)) return;
    g_mkdir_with_parents(storage.c_str(), 0700);
    g_file_set_contents(color_file(storage).c_str(), Text{gdk_rgba_to_string(&color)}.get(), -1, nullptr);
}

}  // namespace window
