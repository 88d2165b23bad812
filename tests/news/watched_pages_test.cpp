#include "knowledge/news/watched_pages.h"

#include "knowledge/news/page_text.h"
#include "knowledge/news/schedule_urls.h"
#include "standins/redirects.h"
#include "standins/service.h"
#include "store/failure_of.h"
#include "store/records.h"
#include "store/test_workspace.h"

using namespace news;

namespace {

TEST(PageText, OmitsMarkupAndScripts) {
    EXPECT_EQ(page_text("<P>One<BR><!-- <p>no</p> -->two</p><script>x < y</script>three"), "One\ntwo\nthree");
    EXPECT_EQ(page_text("<style>a{}</style>  Fish&nbsp;&amp; &#8211; <b>chips</b> &unknown; &\n\n &#xD800;"),
              "Fish & – chips &unknown; &\n&#xD800;");
    EXPECT_EQ(page_text("before<script>never closed"), "before");
    EXPECT_EQ(page_text(std::string(70'000, 'x')).size(), 60'000);
}

std::string error_of(const Json& urls) {
    Json schedule{{"watchUrls", urls}};
    complete_urls(schedule);
    return failure_of([&] { check_watched_pages(schedule); });
}

TEST(WatchedUrls, MustBePublic) {
    const std::string not_public =
        "Addresses in your own network or on this computer are not read for agents";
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
        {{"https://127.0.0.1"}, not_public},
        {{"https://[::ffff:192.168.0.1]"}, not_public},
        {{"https://nas.local./"}, not_public},
        {{"intranet"}, not_public},
    };
    for (const auto& [urls, error] : cases)
        EXPECT_EQ(error_of(urls), error) << urls;
}

class WatchedPages : public testing::Test {
  protected:
    WatchedPages() { standins::redirect("https://jobs.example", service.address()); }
    void set_page(const std::string& text, int status = 200) {
        service.on("/", {net::make_response("text/html", text, status)});
    }
    std::string check(bool save = true) {
        const auto pages = load_pages({"https://jobs.example/"}, {});
        const auto db = test.lock();
        const std::string report = compare_with_copies(*db, "schedule:1", pages);
        if (save) save_copies(*db, "schedule:1", pages);
        return report;
    }
    standins::Service service;
    TestWorkspace test;
};

TEST_F(WatchedPages, ReportChangesSinceTheLastCheck) {
    set_page("<p>Cook<p>Gardener");
    EXPECT_EQ(check(), "\nhttps://jobs.example/: first check by the app (no earlier copy to compare).\n");
    EXPECT_EQ(check(), "");
    set_page("<p>Cook<p>Pilot");
    EXPECT_EQ(check(false), "\nhttps://jobs.example/ changed since the last check:\n+ Pilot\n- Gardener\n");
    check();
    set_page("<p>Pilot<p>Cook");
    EXPECT_EQ(check(),
              "\nhttps://jobs.example/ changed since the last check:\n"
              "The order of the text changed; no line was added or removed.");
    set_page("gone", 404);
    EXPECT_EQ(check(),
              "\nhttps://jobs.example/ changed since the last check:\n"
              "+ [PAGE NOT AVAILABLE: the server answered 404]\n");
    EXPECT_EQ(check(), "");
    set_page("<p>Pilot<p>Cook<p>Baker");
    EXPECT_EQ(check(),
              "\nhttps://jobs.example/ changed since the last check:\n"
              "+ Baker\n- [PAGE NOT AVAILABLE: the server answered 404]\n");
}

TEST_F(WatchedPages, RecordTheTaskThatReportedEachChange) {
    const auto report = [&](const char* first, const char* second, const char* task) {
        save_copies(*test.lock(), "schedule:1", {{"a", first}, {"b", second}}, task);
    };
    report("Cook", "Car", "one");
    report("Pilot", "Car", "two");
    report("Pilot", "Car", "asked for");
    report("Pilot", "Car", "");
    const store::Record copies =
        store::load_record(*test.lock(), store::Table::settings, "watch-pages:schedule:1");
    EXPECT_EQ((*copies)["changes"]["a"]["taskId"], "two");
    EXPECT_EQ((*copies)["changes"]["b"]["taskId"], "one");
}

TEST_F(WatchedPages, AreTruncatedIfEndless) {
    service.on("/", standins::endless("<p>x" + std::string(60'000, ' ')));
    EXPECT_EQ(load_pages({"https://jobs.example/"}, {})[0].text.substr(0, 5), "x\nx\nx");
}

TEST_F(WatchedPages, ReportWhyTheyCannotBeRead) {
    const std::pair<std::string, std::string> cases[] = {
        {"https://127.0.0.1/", "Addresses in your own network or on this computer are not read for agents"},
        {"ftp://jobs.example/", "Only web addresses can be read"},
        {"jobs", "not a web address"},
        {"https://jobs.example/away", "the server answered 302"},
    };
    service.on("/away", {net::ServerResponse{.status = 302, .headers = {{"Location", "http://127.0.0.1/"}}}});
    for (const auto& [url, reason] : cases)
        EXPECT_EQ(load_pages({url}, {})[0].text, "[PAGE NOT AVAILABLE: " + reason + "]");
}

}  // namespace
