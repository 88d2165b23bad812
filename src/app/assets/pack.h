#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace assets {

// A pack is an index of text lines, an empty line, and the files' brotli streams one after the other. A line
// holds, parted by tabs: key, packed size, plain size, and the SHA-256 sums that a page policy names (the
// file's own, then those of its inline scripts).
struct Packed {
    std::string_view stream;
    std::size_t size = 0;
    std::vector<std::string_view> sums;
};

using Pack = std::unordered_map<std::string_view, Packed>;

// Borrows from `bytes`. What does not read as a pack is empty.
Pack read_pack(std::string_view bytes);

}  // namespace assets
