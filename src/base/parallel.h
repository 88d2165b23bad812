#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <exception>
#include <mutex>
#include <thread>
#include <vector>

namespace base {

// Calls work(0) … work(count - 1) on up to 8 threads and returns when all calls have ended. After the first
// exception, no further call begins, and the exception is rethrown here.
template <class Work>
void in_parallel(std::size_t count, Work&& work) {
    std::atomic<std::size_t> next = 0;
    std::exception_ptr failure;
    std::mutex mutex;
    const auto run_remaining = [&] {
        for (std::size_t i = next++; i < count; i = next++) {
            try {
                work(i);
            } catch (...) {
                const std::lock_guard lock{mutex};
                if (!failure) failure = std::current_exception();
                next = count;
            }
        }
    };
    {
        std::vector<std::jthread> threads;
        const std::size_t processors = std::clamp<std::size_t>(std::thread::hardware_concurrency(), 1, 8);
        for (std::size_t i = 1; i < std::min(processors, count); ++i)
            threads.emplace_back(run_remaining);
        run_remaining();
    }
    if (failure) std::rethrow_exception(failure);
}

}  // namespace base
