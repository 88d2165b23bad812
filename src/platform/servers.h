#pragma once

#include <filesystem>
#include <set>

namespace platform {

// Commands that a program has left in the background and that listen on a port: such a server never ends by
// itself. Each is named by the file into which it prints. What a program talks to itself has a pipe in place
// of a file.
std::set<std::filesystem::path> outputs_of_servers(int program);

// Whether somebody answers at that socket of this computer.
bool is_listening(const std::filesystem::path& socket);

}  // namespace platform
