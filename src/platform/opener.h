#pragma once

#include <filesystem>
#include <future>
#include <string>

#include "platform/child.h"

// The desktop's own programs for files, web addresses, folders and terminals, by xdg-open and D-Bus.
namespace platform {

// False: nothing could be started, or it refused. The program may stay with what it opened, so its answer is
// only waited for that long. The token is the desktop's permission to take the focus from us.
bool open_with_desktop(const std::string& target, const std::string& token = {},
                       std::chrono::milliseconds patience = std::chrono::seconds{2});

// Selects the item in the file manager, or opens its folder there. Never opens the item itself.
bool show_in_file_manager(const std::filesystem::path& item);

// Runs the program in a terminal window of its own; ready when that window has closed. Fails with the reason
// when there is no terminal or no display, and with `refusal` when it can't be started. A stop closes the
// window.
std::future<int> open_in_terminal(const Program& program,
                                  const char* refusal = "The program could not be started",
                                  const std::stop_token& stop = {});

}  // namespace platform
