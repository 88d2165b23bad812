#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>

#include "platform/child.h"

namespace platform {

// Returns the environment that the shell gives to programs started in a terminal. nullopt if the shell fails
// or takes longer than `timeout`.
std::optional<Environment> environment_of_shell(const std::filesystem::path& shell,
                                                std::chrono::milliseconds timeout = std::chrono::minutes{5});

// Asks the user's login shell for its environment, in the background. Desktops start the app without the
// variables that are set up for the shell, such as PATH and a proxy. user_environment() waits up to
// `max_wait` for the answer; if it comes later, later calls use it.
void query_login_shell(std::chrono::milliseconds max_wait = std::chrono::seconds{10});

// Returns the environment that the user's programs get in a terminal, or the app's own if it is unknown.
Environment user_environment();

// Returns a variable of that environment without waiting for the shell, nullopt if it is unset or empty.
std::optional<std::string> user_environment_variable(const std::string& name);

// Returns the name of the shell if it was asked but gave no environment, for example because its start-up
// files start another program.
std::optional<std::string> failed_shell();

}  // namespace platform
