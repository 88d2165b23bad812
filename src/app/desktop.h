#pragma once

namespace app {

// Runs the app in its window and returns the exit status. `automation`: lets tests control the window.
int run_desktop(bool automation = false);

}  // namespace app
