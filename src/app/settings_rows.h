#pragma once

namespace app {

// Registers the rules for the settings rows of all folders with the store. Call before a workspace is opened.
void set_settings_rows();

}  // namespace app
