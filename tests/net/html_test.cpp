#include "net/html.h"

#include <gtest/gtest.h>

namespace {

TEST(Html, IsReducedToItsVisibleText) {
    const std::pair<std::string, const char*> cases[] = {
        {"Gr&uuml;&szlig;e&nbsp;&#146;ins&#146; B&#252;ro &unknown; &copy=2",
         "Grüße ’ins’ Büro &unknown; &copy=2"},
        {"1 < 2 and <b>more</b>", "1 < 2 and more"},
        {"<table><tr><td>1<td>2<tr><td><td>5</table>all", "1\t2\n\t5\nall"},
        {"<table><tr><td><p class=MsoNormal>Tea</p></td><td><p>5</p></td></tr></table>", "Tea\t5"},
        {"seen<!-- <b>a</b> > b -->, <script>if (a<b) x = '</p>no'</script>too", "seen, too"},
        {"a<div style='Display : none'>no<br><p>no</div>b<span hidden>no</span>c", "a\nbc"},
        {"<html style='display:none'><body hidden>shown by a script", "shown by a script"},
        {"Dear Jana,<br><br>thank <i>you</i>.<div>Petr</div><div><br></div><div>Lake Ltd",
         "Dear Jana,\n\nthank you.\nPetr\n\nLake Ltd"},
        {"<pre>if x:\n    y  = 1\n</pre>done", "if x:\n    y  = 1\ndone"},
        {"<meta charset=windows-1250>žluť \xFF", "žluť \uFFFD"},
        {std::string{"a\0b", 3} + "<script>never closed", "a b"},
        {"", ""},
    };
    for (const auto& [page, text] : cases)
        EXPECT_EQ(net::html_text(page), text) << page;
    EXPECT_EQ(net::decode_html_entities("a <b>  &ouml; &lt;p&gt;"), "a <b>  ö <p>");
    EXPECT_EQ(net::decode_html_entities("https://a.example/?a=1&amp;copy=2&reg=3"),
              "https://a.example/?a=1&copy=2&reg=3");
}

TEST(Html, IsParsedQuicklyEvenIfHostile) {
    std::string page;
    for (int i = 0; i < 100'000; ++i)
        page += "<div hidden><td>";
    EXPECT_EQ(net::html_text(page + "x"), "");
    EXPECT_EQ(net::html_text("<!--" + std::string(9 << 20, '-')), "");
}

}  // namespace
