#pragma once

namespace app {

// Opens the window and returns the program's exit status when it was closed. Only tests let the window be
// driven by a program.
int run_desktop(bool automation = false);

}  // namespace app
