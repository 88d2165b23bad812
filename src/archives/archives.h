#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

// Reads and writes ZIP archives and compressed data. The libraries would slow down every start, so they are
// in a module that is loaded at the first use. Files to read are descriptors, whose current offset doesn't
// matter. unpack() and pack() fail if they are stopped.
namespace archives {

struct MemberInfo {
    std::string name;
    std::uint64_t size = 0;  // unpacked, as stated in the archive
};

// Reads the next bytes and returns their number, 0 at the end. Fails if the data is damaged.
using Stream = std::function<std::size_t(char* bytes, std::size_t max_bytes)>;

// An open archive, whose members can be read one after the other or in turns. It closes when this object and
// all its streams are gone.
struct ArchiveReader {
    std::vector<MemberInfo> members;
    std::function<Stream(std::size_t member)> open;  // fails if the member is damaged or encrypted
};

struct Functions {
    std::vector<MemberInfo> (*list)(int archive);  // fails if the file is not an archive

    // Returns nullopt if the archive has more members. Their number is checked before the list is read.
    std::optional<ArchiveReader> (*read)(int archive, std::uint64_t max_members);

    Stream (*unpack_zstd)(Stream packed);

    // Writes the member to `to` and returns the number of bytes. Stops after `max_bytes` + 1 bytes.
    std::uint64_t (*unpack)(int archive, std::size_t member, int to, std::uint64_t max_bytes,
                            const std::stop_token& stop);

    // Writes an archive with `from` as its only member into the empty file `archive`, and syncs it.
    void (*pack)(int from, const char* name, int level, int archive, const std::stop_token& stop);

    // Returns nullopt if the data is damaged or longer than `max_bytes`.
    std::optional<std::string> (*unpack_zlib)(std::string_view packed, std::size_t max_bytes);

    // Compresses fast rather than well, for HTTP responses.
    std::string (*pack_gzip)(std::string_view bytes);
};
inline constexpr const char* functions_symbol = "tavrel_archives";

const Functions& module();

}  // namespace archives
