#include <clocale>

#include "app/window/webkit/shell.h"

// What the program looks up when it opens the module.
extern "C" __attribute__((visibility("default"))) window::Shell* tavrel_open_shell(
    const window::Settings& settings, window::Program& program, std::string& failure) {
    g_set_prgname("com.quarnworkspace.desktop");
    g_set_application_name("Tavrel");
    if (!gtk_init_check(nullptr, nullptr)) {
        failure = "No display is available";
        return nullptr;
    }
    // Numbers are read and written the same way everywhere in the program, whatever the user's language.
    std::setlocale(LC_NUMERIC, "C");
    return new window::WebKitShell(settings, program);
}
