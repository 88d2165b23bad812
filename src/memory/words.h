#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "base/text.h"

namespace memory {

// Fast check for lowercase ASCII letters and digits. Other characters take two function calls, which adds up
// in long chats.
inline bool is_lower_or_digit(char c) {
    return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9');
}

// Calls `visit` for each word of at least four letters or digits, in lower case. Texts that share such words
// are considered related.
template <class Visit>
void for_each_word(std::string_view text, Visit&& visit) {
    const std::string lowered = base::lower(text);
    for (std::string_view rest = lowered; !rest.empty();) {
        const char* const start = rest.data();
        std::size_t characters = 0;
        for (std::string_view next = rest; !next.empty(); rest = next, ++characters) {
            if (is_lower_or_digit(next.front()))
                next.remove_prefix(1);
            else if (!base::is_alphanumeric(base::next_character(next)))
                break;
        }
        if (characters >= 4) visit(std::string_view{start, static_cast<std::size_t>(rest.data() - start)});
        if (!rest.empty()) base::next_character(rest);  // skips the character that ended the word
    }
}

// Returns the word's first five letters without accents, which most of its forms have in common.
std::string word_stem(std::string_view word);

}  // namespace memory
