#include "base/accents.h"

#include <iterator>
#include <unicode/uchar.h>
#include <unicode/unorm2.h>
#include <unicode/utf16.h>

#include "base/text.h"

namespace base {

bool is_accent(char32_t c) {
    // Marks up to this combining class form a different letter: が is not an accented か.
    constexpr std::uint8_t last_of_letters = 9;
    return u_getCombiningClass(static_cast<UChar32>(c)) > last_of_letters;
}

char32_t without_accent(char32_t c) {
    UErrorCode error = U_ZERO_ERROR;
    UChar parts[8];
    const std::int32_t length = unorm2_getDecomposition(
        unorm2_getNFDInstance(&error), static_cast<UChar32>(c), parts, std::size(parts), &error);
    if (U_FAILURE(error) || length < 2) return c;
    std::int32_t at = 0;
    char32_t letter = 0;
    char32_t next = 0;
    U16_NEXT(parts, at, length, letter);
    if (at < length) U16_NEXT(parts, at, length, next);
    return is_accent(next) ? letter : c;
}

std::string_view transliterate(char32_t c) {
    switch (c) {
        case U'ß':
        case U'ẞ':
            return "ss";
        case U'æ':
        case U'Æ':
            return "ae";
        case U'œ':
        case U'Œ':
            return "oe";
        case U'ø':
        case U'Ø':
            return "o";
        case U'ł':
        case U'Ł':
            return "l";
        case U'đ':
        case U'Đ':
            return "d";
        case U'ı':
            return "i";
        default:
            return {};
    }
}

std::string compose_accents(std::string_view text) {
    if (text.empty()) return {};
    UErrorCode error = U_ZERO_ERROR;
    const UNormalizer2* const rules = ::unorm2_getNFCInstance(&error);
    std::string composed;
    auto letter = static_cast<UChar32>(next_character(text));
    while (!text.empty()) {
        const auto next = static_cast<UChar32>(next_character(text));
        const UChar32 pair = ::unorm2_composePair(rules, letter, next);
        if (pair < 0) append_character(composed, static_cast<char32_t>(letter));
        letter = pair < 0 ? next : pair;
    }
    append_character(composed, static_cast<char32_t>(letter));
    return composed;
}

std::string normalize_for_search(std::string_view text) {
    const std::string lowered = lower(text);
    if (lowered.size() == count_characters(lowered)) return lowered;
    std::string plain;
    for (std::string_view rest = lowered; !rest.empty();) {
        const char32_t c = next_character(rest);
        if (const std::string_view typed = transliterate(c); !typed.empty()) {
            plain += typed;
        } else if (!is_accent(c)) {
            append_character(plain, without_accent(c));
        }
    }
    return plain;
}

}  // namespace base
