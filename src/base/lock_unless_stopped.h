#pragma once

#include <chrono>
#include <mutex>
#include <stop_token>

#include "base/guarded.h"

namespace base {

// Locks a mutex that others may hold for minutes. Returns without the lock if a stop is requested first.
NO_LOCK_CHECK inline std::unique_lock<std::timed_mutex> lock_unless_stopped(std::timed_mutex& mutex,
                                                                            const std::stop_token& stop) {
    std::unique_lock lock{mutex, std::defer_lock};
    while (!stop.stop_requested() && !lock.try_lock_for(std::chrono::milliseconds{100})) {
    }
    return lock;
}

}  // namespace base
