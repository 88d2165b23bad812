#pragma once

#include <filesystem>

#include "base/json.h"

namespace browser {

// A separate browser with its own window and sign-ins, in addition to the one that the app shows. Only the
// user controls it, no program does. It keeps running when the app exits, and is found again by the files in
// its profile.

// Returns {running, chrome}: whether it runs, and whether any browser is installed. Has no side effects.
Json browser_window_status(const std::filesystem::path& profile_folder, const std::string& agent);

// Starts the browser, or opens the address in the running one. Returns {port}, always 0 since it has none.
Json open_browser_window(const std::filesystem::path& profile_folder, const std::string& agent,
                         const std::string& url);

// Installs Chromium in a terminal, where the user enters their password.
void install_chromium();

}  // namespace browser
