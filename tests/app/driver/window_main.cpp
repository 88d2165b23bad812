#include "app/desktop.h"
#include "app/start.h"

int main() {
    app::begin_process();
    return app::run_desktop(true);
}
