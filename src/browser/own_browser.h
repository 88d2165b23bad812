#pragma once

#include <filesystem>

#include "base/json.h"

namespace browser {

// A browser in a window of its own, which an agent has beside the one that the person sees in the app, with
// other sign-ins. It is the person's alone: no program steers it. It goes on when the app ends, and is found
// again by what it writes into its profile.

// {running, chrome}: whether it runs, and whether any browser is installed. Starts and makes nothing.
Json own_browser_status(const std::filesystem::path& profile_folder, const std::string& agent);

// Starts it, or shows the address in the one that runs. Gives {port}, which is 0: it has none.
Json open_own_browser(const std::filesystem::path& profile_folder, const std::string& agent,
                      const std::string& address);

// Installs Chromium in a terminal, where the person gives their password.
void install_chromium();

}  // namespace browser
