#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>

#include "platform/child.h"

namespace platform {

// What a shell gives the programs that somebody starts in a terminal; nothing when it doesn't tell in time.
std::optional<Environment> environment_of_shell(const std::filesystem::path& shell,
                                                std::chrono::milliseconds time = std::chrono::minutes{5});

// A desktop starts its programs without what the person has set up for their shell: the search path, a proxy.
// For an app that such a desktop has started; it asks beside everything else. What needs the answer waits for
// it for as long as that; a later one counts for what begins later.
void ask_login_shell(std::chrono::milliseconds patience = std::chrono::seconds{10});

// What the person's programs get in a terminal, as far as the shell was asked; else the app's own.
Environment persons_environment();

// One of these variables, without waiting.
std::optional<std::string> persons_variable(const std::string& name);

// The name of the shell, if it was asked and has told nothing: its start-up files may lead elsewhere.
std::optional<std::string> silent_shell();

}  // namespace platform
