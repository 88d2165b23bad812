#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>

#include "platform/child.h"

namespace platform {

// What a shell gives the programs that somebody starts in a terminal; nothing when it doesn't tell in time.
std::optional<Environment> environment_of_shell(const std::filesystem::path& shell,
                                                std::chrono::milliseconds time = std::chrono::seconds{10});

// A desktop starts its programs without what the person has set up for their shell: the search path, a proxy.
// For an app that such a desktop has started; it asks beside everything else.
void ask_login_shell();

// What the person's programs get in a terminal, as far as the shell was asked; else the app's own. Waits for
// its answer.
Environment persons_environment();

// One of these variables, without waiting.
std::optional<std::string> persons_variable(const std::string& name);

}  // namespace platform
