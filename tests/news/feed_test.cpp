#include "knowledge/news/feed.h"

#include "base/time.h"
#include "knowledge/news/dates.h"
#include "net/charsets.h"

using namespace news;
using testing::ElementsAre;

namespace {

std::vector<std::string> titles_of(const std::vector<Story>& stories) {
    std::vector<std::string> titles;
    for (const Story& story : stories)
        titles.push_back(story.title);
    return titles;
}

std::string item(const std::string& content) {
    return "<rss><channel><title>The Daily</title><item><title>News</title>"
           "<pubDate>Mon, 02 Nov 2026 05:00:00 GMT</pubDate>" +
           content + "</item></channel></rss>";
}

Story story_of(const std::string& feed) {
    const std::vector<Story> stories = parse_feed("https://daily.example/rss", feed);
    return stories.empty() ? Story{} : stories.front();
}

TEST(NewsFeeds, ReturnTheNewestStoriesAsPlainText) {
    const std::string feed =
        "<RSS><channel><title><![CDATA[The &amp; Daily]]></title><items><li/></items>"
        "<ITEM about='x'><title>Older</title><link> https://daily.example/1 </link>"
        "<pubDate>Mon, 02 Nov 2026 05:00:00 GMT</pubDate>"
        "<description>&lt;p&gt;Hello "
        "&lt;b&gt;w&amp;ouml;rld&lt;/b&gt;&amp;#10;again&lt;/p&gt;</description></ITEM>"
        "<item><title>Newer</title><guid>https://daily.example/2</guid>"
        "<dc:date>2026-11-02T07:00:00+01:00</dc:date></item></channel></RSS>";
    const std::vector<Story> stories = parse_feed("https://daily.example/rss", feed);
    ASSERT_THAT(titles_of(stories), ElementsAre("Newer", "Older"));
    EXPECT_EQ(stories[0].link, "https://daily.example/2");
    EXPECT_EQ(stories[1].source, "The & Daily");
    EXPECT_EQ(stories[1].summary, "Hello wörld again");
    EXPECT_EQ(base::utc_date_time(stories[1].published), "2026-11-02 05:00");
    EXPECT_EQ(parse_feed("https://Daily.example/rss", "<item><title>x</title>").size(), 0);
}

TEST(NewsFeeds, LinkToTheStoryInsteadOfItsComments) {
    const std::pair<const char*, const char*> cases[] = {
        {"<link rel='self' href='https://a.example/self'/><link rel=\"alternate\" "
         "href=\"https://a.example/1\"/>",
         "https://a.example/1"},
        {"<link href='https://a.example/a?b=1&amp;c=2'/>", "https://a.example/a?b=1&c=2"},
        {"<guid>https://a.example/guid</guid>", "https://a.example/guid"},
        {"<link rel='alternate' href='/1'/><guid>https://a.example/guid</guid>", ""},
        {"", ""},
    };
    for (const auto& [links, expected] : cases)
        EXPECT_EQ(story_of(item(links)).link, expected) << links;
}

TEST(NewsFeeds, HaveDatesInManyFormats) {
    const std::pair<const char*, const char*> cases[] = {
        {"Mon, 02 Nov 2026 05:00:00 GMT", "2026-11-02 05:00"},
        {"Mon, 02 Nov 2026 06:00:00 +0200 (CEST)", "2026-11-02 04:00"},
        {"2 Nov 26 05:00 EST", "2026-11-02 10:00"},
        {"2026-11-01T22:00:00.250Z", "2026-11-01 22:00"},
        {"2026-11-01T22:00:00-0130", "2026-11-01 23:30"},
        {"Sun, 02 Nov 2026 05:00:00 GMT", ""},  // 2 November 2026 is a Monday
        {"Mon, 02 Nov 2026 05:00:00 CET", "2026-11-02 04:00"},
        {"Thu, 02 Jul 2026 05:00:00 MET", "2026-07-02 03:00"},
        {"Mon, 02 Nov 2026 05:00:00 ET", "2026-11-02 10:00"},
        {"Thu, 02 Jul 2026 05:00:00 ET", "2026-07-02 09:00"},
        {"Mon, 02 Nov 2026 05:00:00 XYZ", ""},
        {"Mon, 02 Nov 2026 05:00:00", ""},
        {"Mon, 31 Feb 2026 05:00:00 GMT", ""},
        {"2026-11-01 21:00:00", ""},
        {"2026-11-01", ""},
        {"", ""},
    };
    for (const auto& [text, expected] : cases) {
        const auto date = parse_feed_date(text);
        EXPECT_EQ(date ? base::utc_date_time(*date) : "", expected) << text;
    }
}

TEST(NewsFeeds, AreDecodedFromTheirEncoding) {
    const std::string czech = "<item>Příliš žluťoučký kůň";
    const std::string latin2 = "<item>P\xF8\xEDli\xB9 \xBElu\xBBou\xE8k\xFD k\xF9\xF2";
    const std::string windows = "<item>P\xF8\xEDli\x9A \x9Elu\x9Dou\xE8k\xFD k\xF9\xF2";
    const std::string declared = "<?xml version='1.0' encoding='iso-8859-2'?>";
    EXPECT_EQ(net::decode_feed(czech, "text/xml"), czech);
    EXPECT_EQ(net::decode_feed(windows, ""), czech);
    EXPECT_EQ(net::decode_feed(declared + latin2, "text/xml"), declared + czech);
    EXPECT_EQ(net::decode_feed(declared + windows, "text/xml; charset=\"Windows-1250\""), declared + czech);
    EXPECT_EQ(net::decode_feed({"\xFF\xFE<\0i\0", 6}, "text/xml; charset=utf-8"), "<i");
    EXPECT_EQ(net::decode_page("<meta charset='latin1'>\x80", ""), "<meta charset='latin1'>€");
    EXPECT_EQ(net::decode_page("caf\xC3\xA9 \xFF", "text/html; charset=utf-8"), "café \xEF\xBF\xBD");
}

}  // namespace
