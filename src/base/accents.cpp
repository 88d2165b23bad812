#include "base/accents.h"

#include <unicode/unorm2.h>

#include "base/text.h"

namespace base {

std::string join_accents(std::string_view text) {
    if (text.empty()) return {};
    UErrorCode error = U_ZERO_ERROR;
    const UNormalizer2* const rules = ::unorm2_getNFCInstance(&error);
    std::string joined;
    auto letter = static_cast<UChar32>(next_character(text));
    while (!text.empty()) {
        const auto next = static_cast<UChar32>(next_character(text));
        const UChar32 both = ::unorm2_composePair(rules, letter, next);
        if (both < 0) append_character(joined, static_cast<char32_t>(letter));
        letter = both < 0 ? next : both;
    }
    append_character(joined, static_cast<char32_t>(letter));
    return joined;
}

}  // namespace base
