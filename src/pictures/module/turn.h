#pragma once

#include <cstdint>

namespace pictures {

// Reserves memory for reading a photo, since some are held in memory as a whole and many may be read at once.
// The constructor waits until enough is available.
class Turn {
  public:
    explicit Turn(std::uint64_t bytes);
    ~Turn();
    Turn(const Turn&) = delete;

  private:
    std::uint64_t bytes_;
};

}  // namespace pictures
