#include "pictures/module/turn.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>

namespace pictures {

namespace {

constexpr std::uint64_t most_bytes = 768 << 20;
constexpr std::uint64_t most_at_once = 8;

std::mutex mutex;
std::condition_variable freed;
std::uint64_t taken = 0;

}  // namespace

Turn::Turn(std::uint64_t bytes) : bytes_(std::clamp(bytes, most_bytes / most_at_once, most_bytes)) {
    std::unique_lock lock{mutex};
    freed.wait(lock, [&] { return taken + bytes_ <= most_bytes; });
    taken += bytes_;
}

Turn::~Turn() {
    const std::lock_guard lock{mutex};
    taken -= bytes_;
    freed.notify_all();
}

}  // namespace pictures
