#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace platform {

// HOME, or what the user database says where the environment was stripped.
std::filesystem::path home_folder();

// Where programs keep a user's data: XDG_DATA_HOME, or ~/.local/share.
std::filesystem::path data_folder();

// The value of an environment variable; unset and empty are the same.
std::optional<std::string> environment(const char* name);

// The running program's own file, read once at the start.
const std::filesystem::path& own_program();

// The first file of that name on the search path that can be executed.
std::optional<std::filesystem::path> find_program(const std::string& name);

}  // namespace platform
