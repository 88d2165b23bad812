#pragma once

#include <filesystem>

namespace platform {

// Replaces this process by a new run of the program. Call when nothing is left to close.
[[noreturn]] void restart_program(const std::filesystem::path& program);

// Waits in the background for children of the run before restart_program(), which the process keeps. Some end
// only with that run, and would stay as zombies. Call before starting any children.
void reap_leftover_children();

}  // namespace platform
