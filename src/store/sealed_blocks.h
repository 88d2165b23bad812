#pragma once

#include <array>
#include <filesystem>
#include <stop_token>

#include "base/files.h"

namespace store {

using Block = std::array<char, 4096>;

// A file of blocks that are sealed for the user, each together with its place. One that holds something
// never changes any more.
class SealedBlocks {
  public:
    explicit SealedBlocks(const std::filesystem::path& file);  // holds nothing where there is none
    bool is_new() const { return is_new_; }
    std::size_t count() const { return count_; }
    // False when it can't be done, also for a block that is damaged, of another user or another place.
    bool read(std::size_t number, Block& block) const;
    bool write(std::size_t number, const Block& block);
    bool are_sound(const std::stop_token& stop) const;  // opens all of them

  private:
    base::Descriptor file_;
    std::size_t count_ = 0;
    bool is_new_ = false;
};

}  // namespace store
