#pragma once

#include <string>
#include <string_view>

namespace speech {

// What a recogniser writes without anybody having said it goes: "*laughs*", "[music]", the credits of
// subtitles that it has learned from.
std::string clean_dictation_text(std::string_view text);

// "Tavrel" where the recogniser knows no such word.
std::string fix_misheard_product_name(std::string_view text);

}  // namespace speech
