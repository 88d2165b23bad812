#include "base/sanitize.h"

#include "base/text.h"

namespace base {

std::string to_single_line(std::string_view name) {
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

std::string sanitize_input(std::string_view text, std::size_t max_characters, bool keep_line_breaks) {
    std::string sanitized;
    for (std::string_view rest = trim(text); !rest.empty() && max_characters > 0;) {
        const char32_t c = next_character(rest);
        if (is_control(c) && !(keep_line_breaks && c == '\n')) continue;
        append_character(sanitized, c);
        --max_characters;
    }
    return sanitized;
}

}  // namespace base
