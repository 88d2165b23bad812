#pragma once

#include <future>
#include <sys/resource.h>
#include <unistd.h>

namespace platform {

// Does what takes all of a processor for minutes, and returns when it is done: the person and their agents go
// first. It has a thread of its own, because none ever gets a higher priority again.
template <class Work>
auto behind_others(Work&& work) {
    return std::async(std::launch::async,
                      [&] {
                          constexpr int last = 19;
                          // This thread alone, with those that it starts.
                          ::setpriority(PRIO_PROCESS, static_cast<id_t>(::gettid()), last);
                          return work();
                      })
        .get();
}

}  // namespace platform
