#include "base/utf16.h"

#include "base/text.h"

namespace base {

std::string from_utf16(std::string_view bytes, bool big_endian) {
    const auto unit = [&](std::size_t at) {
        const auto first = static_cast<unsigned char>(bytes[at]);
        const auto second = static_cast<unsigned char>(bytes[at + 1]);
        return static_cast<char32_t>(big_endian ? first << 8 | second : second << 8 | first);
    };
    std::string text;
    text.reserve(bytes.size());
    std::size_t at = 0;
    for (; at + 1 < bytes.size(); at += 2) {
        char32_t c = unit(at);
        if (c >= 0xD800 && c < 0xE000) {
            const char32_t next = c < 0xDC00 && at + 3 < bytes.size() ? unit(at + 2) : 0;
            const bool is_pair = next >= 0xDC00 && next < 0xE000;
            c = is_pair ? 0x10000 + ((c - 0xD800) << 10) + (next - 0xDC00) : 0xFFFD;
            if (is_pair) at += 2;
        }
        append_character(text, c);
    }
    if (at < bytes.size()) append_character(text, 0xFFFD);
    return text;
}

}  // namespace base
