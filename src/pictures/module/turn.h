#pragma once

#include <cstdint>

namespace pictures {

// Some photos are held whole while they are read, and many may be read at once: each waits until there is
// memory for it.
class Turn {
  public:
    explicit Turn(std::uint64_t bytes);
    ~Turn();
    Turn(const Turn&) = delete;

  private:
    std::uint64_t bytes_;
};

}  // namespace pictures
