#include "platform/memory.h"

#include <malloc.h>
#include <sys/prctl.h>

namespace platform {

// Sets a fixed threshold for the size of mmapped blocks. By default, glibc raises it when the first large
// block is freed, and then keeps later blocks of that size.
void configure_allocator() {
    ::mallopt(M_ARENA_MAX, 2);  // with one arena per thread, each would keep its peak usage
    ::mallopt(M_MMAP_THRESHOLD, 256 << 10);
}

void keep_memory_private() {
    ::prctl(PR_SET_DUMPABLE, 0);
}

}  // namespace platform
