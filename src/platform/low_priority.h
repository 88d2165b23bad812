#pragma once

#include <future>
#include <sys/resource.h>
#include <unistd.h>

namespace platform {

// Runs CPU-heavy work at the lowest priority and returns its result. Uses a thread of its own, because a
// thread can't raise its priority again.
template <class Work>
auto run_at_low_priority(Work&& work) {
    return std::async(std::launch::async,
                      [&] {
                          constexpr int lowest = 19;
                          // Applies to this thread and those it starts, not to the whole process.
                          ::setpriority(PRIO_PROCESS, static_cast<id_t>(::gettid()), lowest);
                          return work();
                      })
        .get();
}

}  // namespace platform
