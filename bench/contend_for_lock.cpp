// Measures thousands of threads that wait for the workspace lock at the same time: how long each waits, and
// how much processor time that costs.
#include <cstdio>
#include <ctime>
#include <latch>
#include <thread>

#include "base/fair_mutex.h"
#include "measure.h"

namespace {

double processor_seconds() {
    return static_cast<double>(std::clock()) / CLOCKS_PER_SEC;
}

}  // namespace

int main() {
    constexpr int calls = 4000;
    base::FairMutex mutex;
    std::latch all_there{calls};
    std::vector<std::jthread> threads;
    mutex.lock();
    for (int i = 0; i < calls; ++i) {
        threads.emplace_back([&] {
            all_there.count_down();
            const std::lock_guard lock{mutex};
        });
    }
    all_there.wait();
    std::this_thread::sleep_for(std::chrono::milliseconds{500});  // now all of them are waiting
    const double before = processor_seconds();
    const double time = bench::milliseconds([&] {
        mutex.unlock();
        threads.clear();
    });
    std::printf("%d calls at once: %.3f ms each, %.2f s of the processors\n", calls, time / calls,
                processor_seconds() - before);
}
