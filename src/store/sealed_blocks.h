#pragma once

#include <array>
#include <filesystem>
#include <stop_token>

#include "base/files.h"

namespace store {

using Block = std::array<char, 4096>;

// A file of blocks sealed for the user, each together with its position. A file that has contents is never
// changed.
class SealedBlocks {
  public:
    explicit SealedBlocks(const std::filesystem::path& file);  // empty if the file is missing
    bool is_new() const { return is_new_; }
    std::size_t count() const { return count_; }
    // Return false on failure, also for a block that is damaged, sealed for another user or moved.
    bool read(std::size_t number, Block& block) const;
    bool write(std::size_t number, const Block& block);
    bool are_intact(const std::stop_token& stop) const;  // opens all blocks

  private:
    base::Descriptor file_;
    std::size_t count_ = 0;
    bool is_new_ = false;
};

}  // namespace store
