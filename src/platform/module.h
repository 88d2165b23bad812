#pragma once

#include <string>

namespace platform {

// What one of the app's own modules offers under that name. Modules hold what is slow to load; they lie
// beside the program, or in ../lib/tavrel where it is installed, and stay loaded. Fails with the system's
// reason.
void* open_module(const std::string& file, const char* symbol);

}  // namespace platform
