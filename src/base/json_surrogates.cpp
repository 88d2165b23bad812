#include "base/json_surrogates.h"

#include <algorithm>

#include "base/text.h"

namespace base {

namespace {

bool is_high_surrogate(unsigned unit) {
    return unit >= 0xD800 && unit < 0xDC00;
}
bool is_low_surrogate(unsigned unit) {
    return unit >= 0xDC00 && unit < 0xE000;
}

struct Surrogate {
    unsigned unit = 0;
    std::size_t size = 0;  // 0 if there is no half here
};

Surrogate escaped_surrogate(std::string_view text) {
    constexpr std::size_t size = 6;
    if (text.size() < size || text[0] != '\\' || text[1] != 'u' || (text[2] | 0x20) != 'd') return {};
    unsigned unit = 0;
    for (const char c : text.substr(2, 4)) {
        const char lower = static_cast<char>(c | 0x20);
        const bool is_digit = c >= '0' && c <= '9';
        if (!is_digit && (lower < 'a' || lower > 'f')) return {};
        unit = unit * 16 + static_cast<unsigned>(is_digit ? c - '0' : lower - 'a' + 10);
    }
    return unit >= 0xD800 ? Surrogate{unit, size} : Surrogate{};
}

Surrogate encoded_surrogate(std::string_view text) {
    constexpr std::size_t size = 3;
    if (text.size() < size || text[0] != '\xED') return {};
    const auto second = static_cast<unsigned char>(text[1]);
    const auto third = static_cast<unsigned char>(text[2]);
    if (second < 0xA0 || second > 0xBF || third < 0x80 || third > 0xBF) return {};
    return {0xD000U | (second & 0x3FU) << 6U | (third & 0x3FU), size};
}

Surrogate surrogate_at(std::string_view text) {
    const Surrogate surrogate = escaped_surrogate(text);
    return surrogate.size > 0 ? surrogate : encoded_surrogate(text);
}

bool may_have_surrogates(std::string_view text) {
    for (std::size_t at = text.find('\xED'); at < text.size(); at = text.find('\xED', at + 1))
        if (encoded_surrogate(text.substr(at)).size > 0) return true;
    return text.find("\\ud") != std::string_view::npos || text.find("\\uD") != std::string_view::npos;
}

}  // namespace

bool repair_surrogates(std::string& text) {
    if (!may_have_surrogates(text)) return false;
    std::string repaired;
    repaired.reserve(text.size());
    std::string_view rest = text;
    while (!rest.empty()) {
        const std::size_t plain = std::min(rest.find_first_of("\\\xED"), rest.size());
        repaired += rest.substr(0, plain);
        rest.remove_prefix(plain);
        if (rest.empty()) break;
        const Surrogate first = surrogate_at(rest);
        if (first.size == 0) {
            // Copies an escape sequence as a whole: an escaped backslash doesn't begin another one.
            const std::size_t size = std::min<std::size_t>(rest[0] == '\\' ? 2 : 1, rest.size());
            repaired += rest.substr(0, size);
            rest.remove_prefix(size);
            continue;
        }
        rest.remove_prefix(first.size);
        const Surrogate second = is_high_surrogate(first.unit) ? surrogate_at(rest) : Surrogate{};
        char32_t character = 0xFFFD;
        if (is_low_surrogate(second.unit)) {
            character = 0x10000 + ((first.unit - 0xD800) << 10U) + (second.unit - 0xDC00);
            rest.remove_prefix(second.size);
        }
        append_character(repaired, character);
    }
    text = std::move(repaired);
    return true;
}

}  // namespace base
