#pragma once

#include <string>
#include <string_view>

namespace base {

bool is_accent(char32_t c);  // combining mark, as in decomposed Unicode text
char32_t without_accent(char32_t c);
// Returns the usual spelling of a letter that Unicode doesn't decompose, such as "ss" for "ß". Empty for all
// other characters.
std::string_view transliterate(char32_t c);

std::string normalize_for_search(std::string_view text);  // lowercase, without accents

// Composes letters and combining accents into single characters, such as "ř". macOS decomposes them, but
// fonts, users and agents expect the composed form.
std::string compose_accents(std::string_view text);

}  // namespace base
