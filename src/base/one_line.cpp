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

std::string typed_text(std::string_view text, std::size_t most, bool with_lines) {
    std::string typed;
    for (std::string_view rest = trim(text); !rest.empty() && most > 0;) {
        const char32_t c = next_character(rest);
        if (is_control(c) && !(with_lines && c == '\n')) continue;
        append_character(typed, c);
        --most;
    }
    return typed;
}

}  // namespace base
