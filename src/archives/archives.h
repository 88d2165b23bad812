#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

// ZIP archives, whose libraries would slow down every start: they lie in a module that is opened at
// its first use. Files are given as descriptors; where they stand does not matter. Both long works fail when
// they are stopped.
namespace archives {

struct Listed {
    std::string name;
    std::uint64_t size = 0;  // unpacked, as the archive claims
};

// Bytes that come piece by piece; 0 at their end. Fails where they are damaged.
using Stream = std::function<std::size_t(char* bytes, std::size_t most)>;

// An archive whose members are read one after the other, or in turns. It closes when nothing of it is left.
struct Reading {
    std::vector<Listed> members;
    std::function<Stream(std::size_t member)> open;  // fails for a damaged or encrypted one
};

struct Functions {
    std::vector<Listed> (*list)(int archive);  // fails when it is no archive

    // Nothing when it has more members; their number is known before the list is read.
    std::optional<Reading> (*read)(int archive, std::uint64_t most_members);

    Stream (*unpack_zstd)(Stream packed);

    // Writes the member to `to`, at most one byte more than `most`, and gives how many there were.
    std::uint64_t (*unpack)(int archive, std::size_t member, int to, std::uint64_t most,
                            const std::stop_token& stop);

    // Makes the empty file `archive` an archive of one member, and syncs it.
    void (*pack)(int from, const char* name, int level, int archive, const std::stop_token& stop);

    // Nothing when it is damaged, or longer than `most`.
    std::optional<std::string> (*unpack_zlib)(std::string_view packed, std::size_t most);

    std::string (*pack_gzip)(std::string_view bytes);  // quickly, for an answer that somebody waits for
};
inline constexpr const char* functions_symbol = "tavrel_archives";

const Functions& module();

}  // namespace archives
