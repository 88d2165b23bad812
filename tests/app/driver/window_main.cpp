#include "app/desktop.h"
#include "app/modes.h"
#include "app/start.h"

int main(int argc, char** argv) {
    app::initialize_process();
    const std::vector<std::string> arguments{argv + 1, argv + argc};
    if (const app::Mode* const mode = app::find_mode(arguments)) return app::run_mode(*mode, arguments);
    return app::run_desktop(true);
}
