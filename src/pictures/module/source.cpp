#include "pictures/module/source.h"

namespace pictures {

int parse_exif_orientation(std::string_view exif) {
    if (exif.starts_with(std::string_view{"Exif\0\0", 6})) exif.remove_prefix(6);
    const bool big_endian = exif.starts_with("MM");
    const auto number = [&](std::size_t at, std::size_t bytes) {
        std::uint32_t value = 0;
        for (std::size_t i = 0; i < bytes; ++i) {
            const std::size_t position = big_endian ? at + i : at + bytes - 1 - i;
            value = value << 8 | (position < exif.size() ? static_cast<Byte>(exif[position]) : 0U);
        }
        return value;
    };
    const std::size_t directory = number(4, 4);
    const std::size_t entries = number(directory, 2);
    for (std::size_t i = 0; i < entries; ++i) {
        const std::size_t entry = directory + 2 + 12 * i;
        if (entry >= exif.size()) break;
        if (number(entry, 2) != 0x0112) continue;
        const std::uint32_t orientation = number(entry + 8, 2);
        return orientation >= 1 && orientation <= 8 ? static_cast<int>(orientation) : 1;
    }
    return 1;
}

}  // namespace pictures
