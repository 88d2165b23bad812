#include "base/text.h"

#include <gtest/gtest.h>

#include "base/accents.h"

using namespace base;

TEST(Text, CutsBetweenCharacters) {
    EXPECT_EQ(first_characters("žluťoučký", 3), "žlu");
    EXPECT_EQ(last_characters("žluťoučký", 2), "ký");
    EXPECT_EQ(first_bytes("až", 2), "a");
    EXPECT_EQ(last_bytes("ža", 2), "a");
    EXPECT_EQ(shorten("hello", 5), "hello");
    EXPECT_EQ(shorten("héllo!", 5), "héllo…");
}

TEST(Text, CollapsesWhiteSpaceOfEveryScript) {
    EXPECT_EQ(collapse_spaces(" \t a\xC2\xA0\n b  "), "a b");
    EXPECT_EQ(collapse_spaces("ab  cd ef", 5), "ab cd");
    EXPECT_EQ(collapse_spaces("ab  cd ef", 3), "ab ");
    EXPECT_EQ(trim("\xE2\x80\x83 x \xC2\xA0"), "x");
    EXPECT_EQ(trim_start("\t x "), "x ");
    EXPECT_EQ(trim_end(" x \n"), " x");
}

TEST(Text, SupportsLettersAndCaseBeyondAscii) {
    EXPECT_TRUE(is_alphanumeric(U'ß'));
    EXPECT_TRUE(is_alphanumeric(U'٣'));
    EXPECT_FALSE(is_alphanumeric(U'_'));
    EXPECT_EQ(lower("ČÁPI İ"), "čápi i̇");
    EXPECT_EQ(normalize_for_search("Ku\u030An KŮŇ が Łódź GROẞ"), "kun kun が lodz gross");
}

TEST(Text, ReplacesInvalidBytes) {
    EXPECT_EQ(valid_utf8("a\xFFz"), "a\xEF\xBF\xBDz");
    EXPECT_FALSE(is_utf8("\xC0\xAF"));
    EXPECT_FALSE(is_utf8("\xED\xA0\x80"));  // a lone surrogate
    EXPECT_TRUE(is_utf8("\xEF\xBF\xBD"));
}

TEST(Text, SplitsLines) {
    EXPECT_EQ(lines("a\r\nb\n\nc"), (std::vector<std::string_view>{"a", "b", "", "c"}));
    EXPECT_EQ(lines("a\n").size(), 1u);
}
