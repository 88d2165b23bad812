#include "knowledge/news/watched_pages.h"

#include "knowledge/news/addresses.h"
#include "knowledge/news/page_text.h"
#include "standins/redirects.h"
#include "standins/service.h"
#include "store/failure_of.h"
#include "store/records.h"
#include "store/test_workspace.h"

using namespace news;

namespace {

TEST(Pages, AreReducedToWhatTheySay) {
    EXPECT_EQ(page_text("<P>One<BR><!-- <p>no</p> -->two</p><script>x < y</script>three"), "One\ntwo\nthree");
    EXPECT_EQ(page_text("<style>a{}</style>  Fish&nbsp;&amp; &#8211; <b>chips</b> &unknown; &\n\n &#xD800;"),
              "Fish & – chips &unknown; &\n&#xD800;");
    EXPECT_EQ(page_text("before<script>never closed"), "before");
    EXPECT_EQ(page_text(std::string(70'000, 'x')).size(), 60'000);
}

std::string refusal_of(const Json& addresses) {
    Json schedule{{"watchUrls", addresses}};
    complete_addresses(schedule);
    return failure_of([&] { check_watched_pages(schedule); });
}

TEST(Pages, HavePublicAddresses) {
    const std::string own = "Addresses in your own network or on this computer are not read for agents";
    const std::pair<Json, std::string> cases[] = {
        {nullptr, ""},
        {{" example.org/jobs ", "https://example.org", "http://example.org:8080", "", 5}, ""},
        {"example.org", "List the pages to watch, one address per line"},
        {Json(11, "example.org"), "Watch at most 10 pages in one schedule"},
        {{"ftp://example.org"}, "Use a web address starting with https:// (ftp://example.org)"},
        {{"printer:8080"}, "Use a web address starting with https:// (printer:8080)"},
        {{"https://"}, "Not a web address: https://"},
        {{"https://example.org/" + std::string(500, 'x')},
         "Use a web address starting with https:// (https://example.org/" + std::string(500, 'x') + ")"},
        {{"https://127.0.0.1"}, own},
        {{"https://[::ffff:192.168.0.1]"}, own},
        {{"https://nas.local./"}, own},
        {{"intranet"}, own},
    };
    for (const auto& [addresses, refusal] : cases)
        EXPECT_EQ(refusal_of(addresses), refusal) << addresses;
}

class Watching : public testing::Test {
  protected:
    Watching() { standins::redirect("https://jobs.example", service.address()); }
    void page_says(const std::string& text, int status = 200) {
        service.on("/", {net::answer("text/html", text, status)});
    }
    std::string look(bool keep = true) {
        const auto pages = load_pages({"https://jobs.example/"}, {});
        const auto db = test.lock();
        const std::string report = compare_with_copies(*db, "schedule:1", pages);
        if (keep) save_copies(*db, "schedule:1", pages);
        return report;
    }
    standins::Service service;
    TestWorkspace test;
};

TEST_F(Watching, TellsWhatHasChanged) {
    page_says("<p>Cook<p>Gardener");
    EXPECT_EQ(look(), "\nhttps://jobs.example/: first check by the app (no earlier copy to compare).\n");
    EXPECT_EQ(look(), "");
    page_says("<p>Cook<p>Pilot");
    EXPECT_EQ(look(false), "\nhttps://jobs.example/ changed since the last check:\n+ Pilot\n- Gardener\n");
    look();
    page_says("<p>Pilot<p>Cook");
    EXPECT_EQ(look(),
              "\nhttps://jobs.example/ changed since the last check:\n"
              "The order of the text changed; no line was added or removed.");
    page_says("gone", 404);
    EXPECT_EQ(look(),
              "\nhttps://jobs.example/ changed since the last check:\n"
              "+ [PAGE NOT AVAILABLE: the server answered 404]\n");
    EXPECT_EQ(look(), "");
    page_says("<p>Pilot<p>Cook<p>Baker");
    EXPECT_EQ(look(),
              "\nhttps://jobs.example/ changed since the last check:\n"
              "+ Baker\n- [PAGE NOT AVAILABLE: the server answered 404]\n");
}

TEST_F(Watching, KeepsWhereEachPagesLastChangeIsTold) {
    const auto tell = [&](const char* first, const char* second, const char* task) {
        save_copies(*test.lock(), "schedule:1", {{"a", first}, {"b", second}}, task);
    };
    tell("Cook", "Car", "one");
    tell("Pilot", "Car", "two");
    tell("Pilot", "Car", "asked for");
    tell("Pilot", "Car", "");
    const store::Record copies =
        store::load_record(*test.lock(), store::Table::settings, "watch-pages:schedule:1");
    EXPECT_EQ((*copies)["changes"]["a"]["taskId"], "two");
    EXPECT_EQ((*copies)["changes"]["b"]["taskId"], "one");
}

TEST_F(Watching, ReadsTheBeginningOfAnEndlessPage) {
    service.on("/", standins::endless("<p>x" + std::string(60'000, ' ')));
    EXPECT_EQ(load_pages({"https://jobs.example/"}, {})[0].text.substr(0, 5), "x\nx\nx");
}

TEST_F(Watching, SaysWhyAPageCannotBeRead) {
    const std::pair<std::string, std::string> cases[] = {
        {"https://127.0.0.1/", "Addresses in your own network or on this computer are not read for agents"},
        {"ftp://jobs.example/", "Only web addresses can be read"},
        {"jobs", "not a web address"},
        {"https://jobs.example/away", "the server answered 302"},
    };
    service.on("/away", {net::Answer{.status = 302, .headers = {{"Location", "http://127.0.0.1/"}}}});
    for (const auto& [address, reason] : cases)
        EXPECT_EQ(load_pages({address}, {})[0].text, "[PAGE NOT AVAILABLE: " + reason + "]");
}

}  // namespace
