#pragma once

#include <filesystem>
#include <set>

namespace platform {

// Returns the output files of servers that a program has left in the background: commands that listen on a
// port, and so never end by themselves. Leaves out those that write to a pipe, as the program talks to them.
std::set<std::filesystem::path> outputs_of_servers(int program);

// Whether a process accepts connections at this Unix socket.
bool is_listening(const std::filesystem::path& socket);

}  // namespace platform
