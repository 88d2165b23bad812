#include "platform/memory.h"

#include <malloc.h>

namespace platform {

// By itself the C library takes the first large piece that is freed as a reason to keep all later ones.
void give_memory_back() {
    ::mallopt(M_MMAP_THRESHOLD, 256 << 10);
}

}  // namespace platform
