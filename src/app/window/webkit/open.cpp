#include <clocale>

#include "app/window/webkit/shell.h"
#include "base/localize.h"

namespace {

std::string desktop_language() {
    for (const char* const* name = g_get_language_names(); *name; ++name)
        if (base::is_language(*name)) return *name;
    return "en";
}

}  // namespace

// Entry points of the module, which the program looks up by name.
extern "C" __attribute__((visibility("default"))) window::Shell* tavrel_open_shell(
    const window::Settings& settings, window::Program& program, std::string& failure) {
    g_set_prgname("com.quarnworkspace.desktop");
    g_set_application_name("Tavrel");
    if (!gtk_init_check(nullptr, nullptr)) {
        failure = "No display is available";
        return nullptr;
    }
    // GTK has set the user's locale. Keep the number format of the program independent of it.
    std::setlocale(LC_NUMERIC, "C");
    return new window::WebKitShell(settings, program);
}

extern "C" __attribute__((visibility("default"))) void tavrel_show_startup_error(const std::string& reason) {
    if (!gtk_init_check(nullptr, nullptr)) return;
    GtkWidget* const dialog =
        gtk_message_dialog_new(nullptr, GtkDialogFlags{}, GTK_MESSAGE_ERROR, GTK_BUTTONS_CLOSE, "%s",
                               base::localize_text(desktop_language(), "no-start").c_str());
    gtk_message_dialog_format_secondary_text(GTK_MESSAGE_DIALOG(dialog), "%s", reason.c_str());
    gtk_window_set_title(GTK_WINDOW(dialog), "Tavrel");
    gtk_dialog_run(GTK_DIALOG(dialog));
    gtk_widget_destroy(dialog);
}
