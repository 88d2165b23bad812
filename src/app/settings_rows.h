#pragma once

namespace app {

// Tells the store what the settings rows of every room are to others than that room. Before a workspace
// opens.
void set_settings_rows();

}  // namespace app
