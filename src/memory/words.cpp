#include "memory/words.h"

#include "base/accents.h"

namespace memory {

std::string word_stem(std::string_view word) {
    std::string beginning;
    for (int letters = 0; letters < 5 && !word.empty(); ++letters)
        base::append_character(beginning, base::without_accent(base::next_character(word)));
    return beginning;
}

}  // namespace memory
