#pragma once

namespace platform {

// Makes malloc return large blocks to the system as soon as they are freed, because the app runs all day.
// Call once, before any thread starts.
void configure_allocator();

// Prevents core dumps and access by the user's other programs, which would reveal the sealing key and
// decrypted data. Programs started by the app are not affected.
void keep_memory_private();

}  // namespace platform
