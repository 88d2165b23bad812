#pragma once

namespace platform {

// For a program that runs all day: large pieces of memory go back to the system as soon as they are free.
// Called once, before there are threads.
void give_memory_back();

}  // namespace platform
