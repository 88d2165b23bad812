#include "base/text.h"

#include <algorithm>
#include <unicode/ucasemap.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>

namespace base {

namespace {

constexpr char32_t replacement = 0xFFFD;

bool is_continuation_byte(char byte) {
    return (static_cast<unsigned char>(byte) & 0xC0) == 0x80;
}

}  // namespace

bool is_space(char32_t c) {
    if (c < 0x80) return c == ' ' || (c >= '\t' && c <= '\r');
    return u_isUWhiteSpace(static_cast<UChar32>(c));
}

bool is_letter(char32_t c) {
    if (c < 0x80) return (c | 0x20) >= 'a' && (c | 0x20) <= 'z';
    return u_isUAlphabetic(static_cast<UChar32>(c));
}

bool is_alphanumeric(char32_t c) {
    if (c < 0x80) return is_letter(c) || (c >= '0' && c <= '9');
    constexpr auto numbers = U_GC_ND_MASK | U_GC_NL_MASK | U_GC_NO_MASK;
    return is_letter(c) || (U_GET_GC_MASK(static_cast<UChar32>(c)) & numbers) != 0;
}

bool is_control(char32_t c) {
    return c < 0x20 || (c >= 0x7F && c < 0xA0);
}

char32_t next_character(std::string_view& rest) {
    const auto first = static_cast<unsigned char>(rest.front());
    if (first < 0x80) {
        rest.remove_prefix(1);
        return first;
    }
    std::int32_t at = 0;
    UChar32 c = 0;
    const auto length = static_cast<std::int32_t>(std::min<std::size_t>(rest.size(), 8));
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(rest.data());
    U8_NEXT(bytes, at, length, c);
    rest.remove_prefix(static_cast<std::size_t>(at));
    return c < 0 ? replacement : static_cast<char32_t>(c);
}

void append_character(std::string& text, char32_t c) {
    std::uint8_t bytes[4];
    std::int32_t length = 0;
    U8_APPEND_UNSAFE(bytes, length, static_cast<UChar32>(c));
    text.append(reinterpret_cast<const char*>(bytes), static_cast<std::size_t>(length));
}

bool is_utf8(std::string_view text) {
    while (!text.empty()) {
        if (static_cast<unsigned char>(text.front()) < 0x80) {
            text.remove_prefix(1);
            continue;
        }
        const std::string_view before = text;
        if (next_character(text) == replacement && !before.starts_with("\xEF\xBF\xBD")) return false;
    }
    return true;
}

std::string valid_utf8(std::string_view text) {
    std::string valid;
    valid.reserve(text.size());
    while (!text.empty())
        append_character(valid, next_character(text));
    return valid;
}

std::string ascii_lower(std::string_view text) {
    std::string lowered{text};
    for (char& c : lowered) {
        if (c >= 'A' && c <= 'Z') c = static_cast<char>(c | 0x20);
    }
    return lowered;
}

std::string lower(std::string_view text) {
    if (std::none_of(text.begin(), text.end(), [](char c) { return c & 0x80; })) return ascii_lower(text);
    static UCaseMap* const map = [] {
        UErrorCode error = U_ZERO_ERROR;
        return ucasemap_open("", 0, &error);
    }();
    std::string lowered(text.size() + 16, '\0');
    for (;;) {
        UErrorCode error = U_ZERO_ERROR;
        const auto length =
            ucasemap_utf8ToLower(map, lowered.data(), static_cast<std::int32_t>(lowered.size()), text.data(),
                                 static_cast<std::int32_t>(text.size()), &error);
        const bool fits = static_cast<std::size_t>(length) <= lowered.size();
        lowered.resize(static_cast<std::size_t>(length));
        if (fits) return lowered;
    }
}

std::string_view trim(std::string_view text) {
    return trim_start(trim_end(text));
}

std::string_view trim_start(std::string_view text) {
    while (!text.empty()) {
        std::string_view rest = text;
        if (!is_space(next_character(rest))) break;
        text = rest;
    }
    return text;
}

std::string_view trim_end(std::string_view text) {
    while (!text.empty()) {
        std::size_t start = text.size() - 1;
        while (start > 0 && is_continuation_byte(text[start]))
            --start;
        std::string_view last = text.substr(start);
        if (!is_space(next_character(last))) break;
        text = text.substr(0, start);
    }
    return text;
}

std::size_t count_characters(std::string_view text) {
    return static_cast<std::size_t>(
        std::count_if(text.begin(), text.end(), [](char c) { return !is_continuation_byte(c); }));
}

std::string_view first_characters(std::string_view text, std::size_t max_length) {
    if (text.size() <= max_length) return text;
    std::size_t at = 0;
    for (; at < text.size(); ++at) {
        if (!is_continuation_byte(text[at]) && max_length-- == 0) break;
    }
    return text.substr(0, at);
}

std::string_view last_characters(std::string_view text, std::size_t max_length) {
    std::size_t at = text.size();
    while (at > 0 && max_length > 0) {
        if (!is_continuation_byte(text[--at])) --max_length;
    }
    return text.substr(at);
}

std::string_view first_bytes(std::string_view text, std::size_t max_length) {
    if (text.size() <= max_length) return text;
    while (max_length > 0 && is_continuation_byte(text[max_length]))
        --max_length;
    return text.substr(0, max_length);
}

std::string_view last_bytes(std::string_view text, std::size_t max_length) {
    if (text.size() <= max_length) return text;
    std::size_t at = text.size() - max_length;
    while (at < text.size() && is_continuation_byte(text[at]))
        ++at;
    return text.substr(at);
}

std::string shorten(std::string_view text, std::size_t max_length) {
    const std::string_view kept = first_characters(text, max_length);
    return kept.size() == text.size() ? std::string{text} : std::string{kept} + "…";
}

std::string collapse_spaces(std::string_view text, std::size_t max_characters) {
    std::string collapsed;
    std::size_t characters = 0;
    for (const std::string_view word : words(text)) {
        if (!collapsed.empty()) {
            if (++characters > max_characters) return collapsed;
            collapsed += ' ';
        }
        const std::string_view piece = first_characters(word, max_characters - characters);
        collapsed += piece;
        if (piece.size() < word.size()) return collapsed;
        characters += count_characters(piece);
    }
    return collapsed;
}

std::vector<std::string_view> lines(std::string_view text) {
    std::vector<std::string_view> found;
    while (!text.empty()) {
        const std::size_t end = text.find('\n');
        std::string_view line = text.substr(0, end);
        text = end == std::string_view::npos ? std::string_view{} : text.substr(end + 1);
        if (end != std::string_view::npos && line.ends_with('\r')) line.remove_suffix(1);
        found.push_back(line);
    }
    return found;
}

std::vector<std::string_view> split(std::string_view text, char separator) {
    std::vector<std::string_view> found;
    for (;;) {
        const std::size_t end = text.find(separator);
        found.push_back(text.substr(0, end));
        if (end == std::string_view::npos) return found;
        text.remove_prefix(end + 1);
    }
}

std::vector<std::string_view> words(std::string_view text) {
    std::vector<std::string_view> found;
    const char* start = nullptr;
    while (!text.empty()) {
        const char* const at = text.data();
        if (is_space(next_character(text))) {
            if (start) found.emplace_back(start, static_cast<std::size_t>(at - start));
            start = nullptr;
        } else if (!start) {
            start = at;
        }
    }
    if (start) found.emplace_back(start, static_cast<std::size_t>(text.data() - start));
    return found;
}

std::string join(const std::vector<std::string>& items, std::string_view separator) {
    std::string joined;
    for (const std::string& item : items) {
        if (&item != &items.front()) joined += separator;
        joined += item;
    }
    return joined;
}

std::string replace_all(std::string text, std::string_view from, std::string_view to) {
    std::size_t at = text.find(from);
    if (at == std::string::npos) return text;
    std::string replaced;
    replaced.reserve(text.size());
    std::size_t rest = 0;
    for (; at != std::string::npos; at = text.find(from, rest)) {
        replaced.append(text, rest, at - rest).append(to);
        rest = at + from.size();
    }
    return replaced.append(text, rest);
}

}  // namespace base
