#include "app/desktop.h"
#include "app/modes.h"
#include "app/start.h"

int main(int count, char** given) {
    app::begin_process();
    const std::vector<std::string> arguments{given + 1, given + count};
    if (const app::Mode* const mode = app::find_mode(arguments)) return app::run_mode(*mode, arguments);
    return app::run_desktop(true);
}
