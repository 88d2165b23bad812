#include "platform/memory.h"

#include <malloc.h>
#include <sys/prctl.h>

namespace platform {

// By itself the C library takes the first large piece that is freed as a reason to keep all later ones.
void give_memory_back() {
    ::mallopt(M_ARENA_MAX, 2);  // one for each thread would keep what its run needed at most
    ::mallopt(M_MMAP_THRESHOLD, 256 << 10);
}

void keep_memory_private() {
    ::prctl(PR_SET_DUMPABLE, 0);
}

}  // namespace platform
