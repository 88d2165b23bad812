#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "base/text.h"

namespace memory {

// Most letters are told on the spot: for others two functions are called, which adds up in long chats.
inline bool is_plain(char c) {
    return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9');
}

// The words by which it is told whether texts have to do with each other: of four letters or digits or more,
// in lower case.
template <class Take>
void for_each_word(std::string_view text, Take&& take) {
    const std::string lowered = base::lower(text);
    for (std::string_view rest = lowered; !rest.empty();) {
        const char* const start = rest.data();
        std::size_t characters = 0;
        for (std::string_view next = rest; !next.empty(); rest = next, ++characters) {
            if (is_plain(next.front()))
                next.remove_prefix(1);
            else if (!base::is_alphanumeric(base::next_character(next)))
                break;
        }
        if (characters >= 4) take(std::string_view{start, static_cast<std::size_t>(rest.data() - start)});
        if (!rest.empty()) base::next_character(rest);  // what ended the word
    }
}

// Its first five letters without accents, which most forms of a word have in common.
std::string beginning_of(std::string_view word);

}  // namespace memory
