// Put before the recogniser's own code. Its threads wait for each other thousands of times a second, and spin
// meanwhile: while agents keep the processors busy, the one that all wait for hardly ever runs, and a word
// takes ten seconds. Here they let others run.
#if defined(__x86_64__)
#include <immintrin.h>
#include <sched.h>

static inline void pause_or_let_others_run(void) {
    static __thread unsigned rounds;
    _mm_pause();
    if (++rounds % 64 == 0) sched_yield();
}
#define _mm_pause pause_or_let_others_run
#endif
