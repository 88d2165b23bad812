#include "memory/words.h"

#include <array>
#include <unicode/unorm2.h>
#include <unicode/utf16.h>

namespace memory {

namespace {

char32_t without_accent(char32_t c) {
    if (c < 0x80) return c;
    UErrorCode error = U_ZERO_ERROR;
    static const UNormalizer2* const rules = ::unorm2_getNFDInstance(&error);
    if (!rules) return c;
    std::array<UChar, 32> parts;  // the letter, then its accents
    const int length =
        ::unorm2_getDecomposition(rules, static_cast<UChar32>(c), parts.data(), parts.size(), &error);
    if (U_FAILURE(error) || length <= 0) return c;
    UChar32 letter = 0;
    U16_GET(parts.data(), 0, 0, length, letter);
    return static_cast<char32_t>(letter);
}

}  // namespace

std::string beginning_of(std::string_view word) {
    std::string beginning;
    for (int letters = 0; letters < 5 && !word.empty(); ++letters)
        base::append_character(beginning, without_accent(base::next_character(word)));
    return beginning;
}

}  // namespace memory
