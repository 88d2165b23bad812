#include "vision/rules.h"

#include <gtest/gtest.h>

#include "base/time.h"
#include "store/failure_of.h"

using namespace vision;

namespace {

const Json stored{{"id", "a"},      {"createdAt", 5},     {"kind", "quote"},
                  {"title", "Old"}, {"source", "A book"}, {"credit", {{"author", "me"}}},
                  {"extra", 1}};

std::string error_of(const Json& card) {
    return failure_of([&] { check_card(card); });
}

}  // namespace

TEST(Card, IgnoresUnknownMembersAndLimitsValues) {
    const struct {
        Json given;
        Json changes;  // members that change in the stored card
    } cases[] = {
        {{{"title", " A\tlake\n "}, {"id", "b"}, {"createdAt", 9}, {"new", 1}}, {{"title", "Alake"}}},
        {{{"title", std::string(250, 'x')}}, {{"title", std::string(200, 'x')}}},
        {{{"kind", 5}, {"progress", 42.5}}, {{"progress", 43}}},
        {{{"progress", 150}}, {{"progress", 100}}},
        {{{"progress", "50"}}, {{"progress", 0}}},
        {{{"tags", {"a", " ", 3, "a"}}}, {{"tags", {"a", "a"}}}},
        {{{"palette", {" #FFaa00 ", "red", "#12345", 7, "#000000"}}}, {{"palette", {"#ffaa00", "#000000"}}}},
        {{{"credit", {{"author", "Ann"}, {"link", "ftp://a.example"}}}},
         {{"credit", {{"author", "Ann"}, {"license", ""}, {"link", ""}}}}},
        {{{"credit", "Ann"}}, Json::object()},
        {{{"x", 120}, {"rot", -20}, {"w", "5"}}, {{"x", 100.0}, {"rot", -8.0}}},
        {{{"url", " HTTPS://Example.com/ä?q=1#Map "}}, {{"url", "https://example.com/%c3%a4?q=1#Map"}}},
        {{{"due", " 2027-05-10 "}}, {{"due", "2027-05-10"}}},
    };
    for (const auto& [given, changes] : cases) {
        Json expected = stored;
        expected.update(changes);
        EXPECT_EQ(check_card(given, stored), expected) << given;
    }
}

TEST(Card, IsRejectedIfInvalid) {
    const std::pair<Json, const char*> cases[] = {
        {{{"kind", "Quote"}, {"url", "no"}}, "Unknown kind of card"},
        {{{"kind", "link"}, {"url", "mailto:a@b.example"}}, "Use a web address starting with https://"},
        {{{"kind", "link"}, {"url", "https://a.example/" + std::string(1990, 'x')}},
         "Use a web address starting with https://"},
        {{{"kind", "image"}, {"image", "../a.jpg"}}, "Unknown image"},
        {{{"kind", "image"}, {"image", "a.b.jpg"}}, "Unknown image"},
        {{{"kind", "image"}, {"image", "a.jpeg"}}, "Unknown image"},
        {{{"kind", "goal"}, {"title", "Run"}, {"due", "2027-02-30"}}, "Use a date like 2027-05-10"},
        {{{"kind", "colors"}, {"colors", {"red"}}}, "The card is empty"},
        {{{"kind", "link"}, {"url", " "}}, "The card is empty"},
        {{{"title", nullptr}}, "The card is empty"},
        {"text", "The card is empty"},
    };
    for (const auto& [card, reason] : cases)
        EXPECT_EQ(error_of(card), reason) << card;
}
