// Baseline for show_window: a window with an empty page.
#include <iostream>
#include <webkit2/webkit2.h>

int main() {
    gtk_init(nullptr, nullptr);
    auto* window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    auto* view = webkit_web_view_new();
    gtk_container_add(GTK_CONTAINER(window), view);
    const auto loaded = +[](WebKitWebView*, WebKitLoadEvent event, gpointer) {
        if (event == WEBKIT_LOAD_FINISHED) std::cout << "page loaded" << std::endl;
    };
    g_signal_connect(view, "load-changed", G_CALLBACK(loaded), nullptr);
    webkit_web_view_load_html(WEBKIT_WEB_VIEW(view), "<p>Hello", nullptr);
    gtk_widget_show_all(window);
    gtk_main();
}
