#include <gmock/gmock.h>

#include "promotion/newsletter.h"
#include "promotion/posting_plan.h"
#include "promotion/tools/best_times.h"
#include "promotion/tools/post_check.h"
#include "store/failure_of.h"

using media_tools::best_times;
using media_tools::check_text;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

std::string repeat(int times, const std::string& text) {
    std::string all;
    while (times-- > 0)
        all += text;
    return all;
}

TEST(PostCheck, ReportsExceededLimitsAndAdvice) {
    const auto findings = [](const char* network, const std::string& text) {
        const Json check = check_text(network, text);
        std::vector<std::string> all = base::texts(check, "problems");
        EXPECT_EQ(check["ok"], all.empty());
        for (const std::string& advice : base::texts(check, "advice"))
            all.push_back(advice);
        return all;
    };
    EXPECT_THAT(findings("x", repeat(281, "ž")), ElementsAre("281 characters; x allows 280"));
    EXPECT_THAT(findings("facebook", repeat(281, "ž")), ElementsAre(HasSubstr("first 125 characters")));
    EXPECT_THAT(findings("x", repeat(11, "#a ")),
                ElementsAre("11 hashtags; x allows 10", HasSubstr("aim for 0-2 hashtags")));
    EXPECT_THAT(findings("instagram", repeat(15, "#a\u00a0")), ElementsAre());
    EXPECT_THAT(findings("instagram", repeat(16, "#a\u3000")),
                ElementsAre(HasSubstr("3-8 relevant hashtags")));
    EXPECT_THAT(findings("instagram", "Bread: https://example.com"), ElementsAre(HasSubstr("link in bio")));
    EXPECT_THAT(findings("x", "http:// HTTPS://a #"), ElementsAre());
    EXPECT_THAT(findings("x", "http:// https://a"), ElementsAre("Keep to one link on X"));
    EXPECT_THAT(failure_of([] { check_text("Facebook", ""); }), HasSubstr("Choose facebook, instagram"));
}

TEST(BestTimes, RankHoursByReactions) {
    const auto post = [](std::int64_t at, int likes) { return Json{{"at", at}, {"likes", likes}}; };
    constexpr std::int64_t sunday = 3 * 86'400;  // 4 January 1970
    constexpr std::int64_t hour = 3600;
    const Json posts = {post(sunday + 23 * hour + 1800, 1),
                        post(sunday + 23 * hour, 1),
                        post(sunday + 23 * hour, 2),
                        {{"at", sunday}, {"likes", 10}, {"comments", 2}, {"shares", 1}, {"saved", 1}},
                        {{"at", sunday + 4 * 86'400}, {"likes", "many"}},
                        {{"at", 0}, {"likes", 99}},
                        {{"at", 1.5}, {"likes", 99}},
                        post(INT64_MAX, 99)};
    const Json ranked = best_times(posts, 60);
    EXPECT_EQ(ranked["posts"], 5);
    EXPECT_THAT(ranked["confidence"].get<std::string>(), HasSubstr("low"));
    EXPECT_EQ(ranked["top"], Json::parse(R"([
        {"day": "Sunday", "hour": 1, "averageScore": 20.0, "posts": 1},
        {"day": "Monday", "hour": 0, "averageScore": 1.3, "posts": 3},
        {"day": "Thursday", "hour": 1, "averageScore": 0.0, "posts": 1}])"));
    EXPECT_EQ(best_times(Json(20, post(1, 0)), -60)["top"][0]["day"], "Wednesday");
}

TEST(PostingPlan, ListsThePostsOfTheNextSevenDays) {
    using namespace std::chrono_literals;
    const std::chrono::local_seconds wednesday = std::chrono::local_days{2026y / 12 / 30} + 13h;
    const auto times = [&](std::chrono::local_seconds now) {
        std::vector<std::string> all;
        for (const Json& post : promotion::upcoming_posts(promotion::template_slots("small-business"), now))
            all.push_back(post["at"]);
        return all;
    };
    EXPECT_THAT(times(wednesday), ElementsAre("2027-01-01 18:00", "2027-01-03 19:00", "2027-01-04 18:00"));
    EXPECT_THAT(times(wednesday - 46min),
                ElementsAre("2026-12-30 12:30", "2027-01-01 18:00", "2027-01-03 19:00", "2027-01-04 18:00"));
}

TEST(PostingPlan, ValidatesItsSlots) {
    const Json slot{{"day", "Friday"}, {"time", "07:00"}, {"type", repeat(61, "é")}, {"extra", 1}};
    EXPECT_EQ(promotion::parse_slots(Json::array({slot}))[0], Json({{"day", "Friday"},
                                                                    {"time", "07:00"},
                                                                    {"type", repeat(60, "é")},
                                                                    {"network", ""},
                                                                    {"note", ""}}));
    const auto with = [&](const char* member, const char* value) {
        Json changed = slot;
        changed[member] = value;
        return Json::array({changed});
    };
    const std::pair<Json, const char*> cases[] = {
        {slot, "Give a list of slots"},
        {Json::array(), "Use 1-21 slots"},
        {Json(22, slot), "Use 1-21 slots"},
        {Json::array({7}), "Each slot needs a weekday in English, like Tuesday"},
        {with("day", "friday"), "Each slot needs a weekday in English, like Tuesday"},
        {with("time", "7:00"), "Each slot needs a time like 18:00"},
        {with("time", "24:00"), "Each slot needs a time like 18:00"},
        {with("time", "001:5"), "Each slot needs a time like 18:00"}};
    for (const auto& [slots, error] : cases)
        EXPECT_EQ(failure_of([&] { promotion::parse_slots(slots); }), error) << slots;
    EXPECT_THAT(failure_of([] { promotion::template_slots("Intense"); }), HasSubstr("Choose the template"));
}

TEST(Newsletter, IsFormattedAsHtmlAndPlainText) {
    const promotion::Newsletter newsletter{
        .subject = "Bread & \"<b>\"",
        .intro = "Hello,\nI bake",
        .sections = {{.heading = "H",
                      .text = "one\ntwo\n\n \n\nthree",
                      .picture = "image-1.jpg",
                      .link = "https://a.example/?b=\"",
                      .link_label = "It's here"},
                     {.heading = "", .text = " ", .picture = "", .link = "", .link_label = ""}},
        .footer = "F\nG",
        .accent = "#2a6be0"};
    const std::string page = promotion::newsletter_html(newsletter);
    EXPECT_THAT(page, testing::StartsWith("<!doctype html><html><head><meta charset=\"utf-8\">"));
    EXPECT_THAT(page, HasSubstr("<title>Bread &amp; &quot;&lt;b&gt;&quot;</title>"));
    EXPECT_THAT(page, HasSubstr("color:#444\">Hello,<br>I bake</p>"));
    EXPECT_THAT(page, HasSubstr("color:#333\">one<br>two</p><p style"));
    EXPECT_THAT(page, HasSubstr("href=\"https://a.example/?b=&quot;\" style=\"display:inline-block;"
                                "background:#2a6be0;"));
    EXPECT_THAT(page, HasSubstr(">It's here</a></p></td></tr><tr><td style=\"padding:24px 28px 0\"></td></tr>"
                                "<tr><td style=\"padding:28px;font-size:12px;color:#888\">F<br>G</td>"));
    EXPECT_EQ(promotion::newsletter_text(newsletter),
              "Bread & \"<b>\"\n\nHello,\nI bake\n\nH\none\ntwo\n\n \n\nthree\nIt's here: "
              "https://a.example/?b=\"\n\n\n "
              "\n\nF\nG\n");
}

}  // namespace
