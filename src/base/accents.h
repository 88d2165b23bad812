#pragma once

#include <string>
#include <string_view>

namespace base {

bool is_accent(char32_t c);  // a sign of its own, as some systems write them
char32_t without_accent(char32_t c);
// What many people type for a letter that is none with an accent: "ss" for "ß". Nothing: itself.
std::string_view as_typed(char32_t c);

std::string as_searched(std::string_view text);  // in lower case, without accents however they are written

// Macs write "ř" as "r" and an accent of its own. Fonts, people and agents know the one letter.
std::string join_accents(std::string_view text);

}  // namespace base
