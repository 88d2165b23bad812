#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <string_view>

#include "base/failure.h"

namespace attachments {

// Reads numbers and byte sequences from the front of a record. Fails if it ends too early.
class ByteReader {
  public:
    explicit ByteReader(std::string_view bytes) : rest_(bytes) {}

    std::string_view read(std::size_t count) {
        if (count > rest_.size()) throw Failure{"Damaged record"};
        const std::string_view taken = rest_.substr(0, count);
        rest_.remove_prefix(count);
        return taken;
    }
    template <class Number>
    Number number() {
        Number value;
        std::memcpy(&value, read(sizeof value).data(), sizeof value);
        return value;
    }
    std::uint8_t byte() { return number<std::uint8_t>(); }
    std::uint16_t word() { return number<std::uint16_t>(); }
    std::uint32_t long_word() { return number<std::uint32_t>(); }
    std::string_view rest() const { return rest_; }

  private:
    std::string_view rest_;
};

// Decodes a number in four bytes: an integer or the upper half of a double, possibly stored multiplied by
// 100.
inline double decode_rk_number(std::uint32_t packed) {
    const double value = (packed & 2) != 0 ? static_cast<std::int32_t>(packed) >> 2
                                           : std::bit_cast<double>(std::uint64_t{packed & ~3U} << 32);
    return (packed & 1) != 0 ? value / 100 : value;
}

}  // namespace attachments
