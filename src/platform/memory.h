#pragma once

namespace platform {

// For a program that runs all day: large pieces of memory go back to the system as soon as they are free.
// Called once, before there are threads.
void give_memory_back();

// No core file and no other program of the user gets to see the sealing key and what it opens. Programs that
// we start are as they always are.
void keep_memory_private();

}  // namespace platform
