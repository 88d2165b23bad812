#include "speech/clean_up.h"

#include <gtest/gtest.h>

namespace {

TEST(CleanUp, RemovesRecognitionArtifacts) {
    const std::string long_ending(80, 'x');
    const std::pair<std::string, std::string> cases[] = {
        {"*laughs* Hello [music] world", "Hello world"},
        {"(music) (applause) Hello there", "Hello there"},
        {"(no closing bracket here", "(no closing bracket here"},
        {"Hello (music)", "Hello (music)"},
        {"a ] b", "a ] b"},
        {"text [unclosed", "text"},
        {" two  \n\twords ", "two words"},
        {"", ""},
        {"Pošli to dnes. Titulky vytvořil JohnyX", "Pošli to dnes."},
        {"PŘEKLAD: nikdo", ""},
        {"titulky: " + long_ending, "titulky: " + long_ending},
        // The lowercase forms of these letters have another length in bytes.
        {"İİİİ Subtitles by somebody", "İİİİ"},
        {"ẞẞẞẞ subtitles by somebody", "ẞẞẞẞ"},
        {"Otevři Tavril, tavril-app a (Tafrel).", "Otevři Tavrel, tavrel-app a (Tavrel)."},
        {"tavrily travel", "tavrily travel"},
    };
    for (const auto& [recognized, cleaned] : cases)
        EXPECT_EQ(speech::clean_dictation_text(recognized), cleaned) << recognized;
}

}  // namespace
