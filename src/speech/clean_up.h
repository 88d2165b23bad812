#pragma once

#include <string>
#include <string_view>

namespace speech {

// Removes what a recognizer writes although nobody said it: "*laughs*", "[music]" and credits of subtitles
// from its training data.
std::string clean_dictation_text(std::string_view text);

// Corrects misheard forms of "Tavrel", a word that the recognizer doesn't know.
std::string fix_misheard_product_name(std::string_view text);

}  // namespace speech
