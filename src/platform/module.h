#pragma once

#include <string>

namespace platform {

// Loads one of the app's modules and returns its `symbol`. Modules are shared libraries for code that is slow
// to load. They are beside the executable or in ../lib/tavrel, and stay loaded. Fails with the reason.
void* load_module(const std::string& file, const char* symbol);

}  // namespace platform
