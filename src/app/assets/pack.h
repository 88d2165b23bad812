#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace assets {

// A pack consists of an index of text lines, an empty line, and the concatenated brotli streams of the files.
// The fields of an index line are separated by tabs: key, compressed size, uncompressed size, and the SHA-256
// hashes for the Content-Security-Policy (of the file itself, then of its inline scripts).
struct PackedFile {
    std::string_view stream;
    std::size_t size = 0;
    std::vector<std::string_view> sums;
};

using Pack = std::unordered_map<std::string_view, PackedFile>;

// The result refers to `bytes`. It is empty if they are not a valid pack.
Pack read_pack(std::string_view bytes);

}  // namespace assets
