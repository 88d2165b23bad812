#include "pictures/module/memory_reservation.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>

namespace pictures {

namespace {

constexpr std::uint64_t max_total_bytes = 768 << 20;
constexpr std::uint64_t max_concurrent = 8;

std::mutex mutex;
std::condition_variable freed;
std::uint64_t reserved = 0;

}  // namespace

MemoryReservation::MemoryReservation(std::uint64_t bytes)
    : bytes_(std::clamp(bytes, max_total_bytes / max_concurrent, max_total_bytes)) {
    std::unique_lock lock{mutex};
    freed.wait(lock, [&] { return reserved + bytes_ <= max_total_bytes; });
    reserved += bytes_;
}

MemoryReservation::~MemoryReservation() {
    const std::lock_guard lock{mutex};
    reserved -= bytes_;
    freed.notify_all();
}

}  // namespace pictures
