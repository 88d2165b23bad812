// Included before the recognizer's own code. Its threads wait for each other thousands of times a second and
// spin meanwhile. While agents keep the processors busy, the thread that all others wait for hardly runs, and
// a word takes ten seconds. With this header, spinning threads yield to others.
#if defined(__x86_64__)
#include <immintrin.h>
#include <sched.h>

static inline void pause_or_yield(void) {
    static __thread unsigned rounds;
    _mm_pause();
    if (++rounds % 64 == 0) sched_yield();
}
#define _mm_pause pause_or_yield
#endif
