#pragma once

#include <cstdint>

namespace pictures {

// Reserves memory for reading a photo, since some are held in memory as a whole and many may be read at once.
// The constructor waits until enough is available.
class MemoryReservation {
  public:
    explicit MemoryReservation(std::uint64_t bytes);
    ~MemoryReservation();
    MemoryReservation(const MemoryReservation&) = delete;

  private:
    std::uint64_t bytes_;
};

}  // namespace pictures
