#pragma once

namespace app {

// Opens the window and returns the program's exit status when it was closed.
int run_desktop();

}  // namespace app
