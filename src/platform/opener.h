#pragma once

#include <filesystem>
#include <future>
#include <string>

#include "platform/child.h"

// Opens files, folders, web addresses and terminals with the desktop's programs (xdg-open, D-Bus).
namespace platform {

// Opens a file, folder or web address. Returns false if xdg-open can't be started or fails within `timeout`;
// it may keep running as long as the program that it opens. `token` is the desktop's permission to take the
// focus from the app.
bool open_with_desktop(const std::string& target, const std::string& token = {},
                       std::chrono::milliseconds timeout = std::chrono::seconds{2});

// Selects the item in the file manager, or opens its folder there. Never opens the item itself.
bool show_in_file_manager(const std::filesystem::path& item);

// Runs the program in a new terminal window. The future is ready when the window has closed; `stop` closes
// it. Fails with the reason if there is no terminal or display, and with `error_message` if it can't be
// started.
std::future<int> open_in_terminal(const Program& program,
                                  const char* error_message = "The program could not be started",
                                  const std::stop_token& stop = {});

}  // namespace platform
