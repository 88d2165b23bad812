#include "base/one_line.h"

#include "base/text.h"

namespace base {

std::string on_one_line(std::string_view name) {
    constexpr char32_t replacement = 0xFFFD;
    std::string line;
    line.reserve(name.size());
    while (!name.empty()) {
        const char32_t c = next_character(name);
        const bool is_separator = c == 0x2028 || c == 0x2029;
        append_character(line, is_control(c) || is_separator ? replacement : c);
    }
    return line;
}

}  // namespace base
