#include "store/health/damaged_log.h"

#include <array>
#include <bit>
#include <cstdint>
#include <fstream>
#include <span>
#include <vector>

#include "store/health/database_files.h"

namespace health {

namespace {

// Format of the write-ahead log, from SQLite's documentation: numbers are big-endian, and a running checksum
// covers everything before it.
constexpr std::size_t header_size = 32;
constexpr std::size_t frame_header_size = 24;
constexpr std::uint32_t magic = 0x377f0682;  // the last bit tells whether the checksum is big-endian, too

using Bytes = std::span<const unsigned char>;

std::uint32_t number_at(Bytes bytes, std::size_t offset) {
    return static_cast<std::uint32_t>(bytes[offset]) << 24 |
           static_cast<std::uint32_t>(bytes[offset + 1]) << 16 |
           static_cast<std::uint32_t>(bytes[offset + 2]) << 8 | bytes[offset + 3];
}

struct Checksum {
    bool is_big_endian;
    std::uint32_t first = 0;
    std::uint32_t second = 0;

    void add(Bytes bytes) {
        const auto word = [&](std::size_t offset) {
            const std::uint32_t number = number_at(bytes, offset);
            return is_big_endian ? number : __builtin_bswap32(number);
        };
        for (std::size_t offset = 0; offset + 8 <= bytes.size(); offset += 8) {
            first += word(offset) + second;
            second += word(offset + 4) + first;
        }
    }
    bool is(Bytes bytes, std::size_t offset) const {
        return number_at(bytes, offset) == first && number_at(bytes, offset + 4) == second;
    }
};

}  // namespace

bool is_log_damaged(const std::filesystem::path& file) {
    std::ifstream log{with_suffix(file, "-wal"), std::ios::binary};
    const auto read = [&](std::vector<unsigned char>& bytes) {
        return static_cast<bool>(
            log.read(reinterpret_cast<char*>(bytes.data()), static_cast<std::streamsize>(bytes.size())));
    };
    std::vector<unsigned char> header(header_size);
    if (!read(header) || (number_at(header, 0) & ~1U) != magic) return false;
    Checksum sum{.is_big_endian = (number_at(header, 0) & 1U) != 0};
    sum.add(Bytes{header}.first(header_size - 8));
    const std::uint32_t page_size = number_at(header, 8);
    if (!sum.is(header, header_size - 8) || !std::has_single_bit(page_size) || page_size > 65'536)
        return false;

    std::vector<unsigned char> frame(frame_header_size + page_size);
    bool is_whole = true;
    while (read(frame)) {
        // Pages left from an earlier cycle of the log have other salts.
        const bool is_from_current_cycle =
            number_at(frame, 8) == number_at(header, 16) && number_at(frame, 12) == number_at(header, 20);
        is_whole = is_whole && is_from_current_cycle;
        if (!is_from_current_cycle) continue;
        sum.add(Bytes{frame}.first(8));
        sum.add(Bytes{frame}.subspan(frame_header_size));
        is_whole = is_whole && sum.is(frame, 16);
        const bool ends_transaction = number_at(frame, 4) != 0;
        if (!is_whole && ends_transaction) return true;
    }
    return false;
}

}  // namespace health
