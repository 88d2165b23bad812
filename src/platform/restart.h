#pragma once

#include <filesystem>

namespace platform {

// Replaces this process by a run of that program. To be called when nothing is left to close.
[[noreturn]] void start_anew(const std::filesystem::path& program);

// The process keeps the children of the run before. Some only end with it, and stay in the list of processes
// until somebody waits for them. To be called before this run starts any.
void await_left_children();

}  // namespace platform
