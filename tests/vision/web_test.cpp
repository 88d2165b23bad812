#include "vision/web.h"

#include <gmock/gmock.h>

#include "base/ids.h"
#include "base/text.h"
#include "pictures/painted.h"
#include "runs/test_profile.h"
#include "standins/redirects.h"
#include "standins/service.h"
#include "vision/boards.h"
#include "vision/link_preview.h"
#include "vision/photos.h"
#include "vision/pictures.h"

using namespace vision;
using testing::ElementsAre;

namespace {

class Web : public testing::Test {
  protected:
    Web() {
        standins::redirect("https://lake.example", lake.address());
        standins::redirect("https://api.openverse.org", photos.address());
        const TestFolder folder;
        pictures::paint_picture(folder.path / "a.jpg", {1000, 500}, [](int, int) { return pictures::blue; });
        photo = base::read_file(folder.path / "a.jpg", max_picture_bytes);
        lake.on("/a.jpg", {net::make_response("image/jpeg", photo)});
        lake.on("/page", {net::make_response("text/html", "<title>No picture</title>")});
    }
    std::string error_of(const std::string& url, std::size_t max_bytes = 100) {
        return failure_of([&] { fetch_board_download(url, max_bytes); });
    }
    static net::ServerResponse redirect_to(const std::string& url) {
        net::ServerResponse answer = net::make_response("text/html", "", 302);
        answer.headers.emplace_back("Location", url);
        return answer;
    }

    std::string photo;
    standins::Service lake;
    standins::Service photos;
};

}  // namespace

TEST_F(Web, LimitsDownloadsAndAddresses) {
    lake.on("/full", {net::make_response("text/html", std::string(100, 'x'))});
    lake.on("/more", {net::make_response("text/html", std::string(101, 'x'))});
    lake.on("/home", {redirect_to("http://127.0.0.1:1/")});
    lake.on("/short", {redirect_to("/full")});
    EXPECT_EQ(fetch_board_download("https://lake.example/short", 100).url, "https://lake.example/full");
    const std::pair<const char*, const char*> cases[] = {
        {"https://lake.example/more", "The file is too large"},
        {"https://lake.example/gone", "The page answered 404"},
        {"https://lake.example/home", "The page answered 302"},
        {"http://localhost/", "Addresses in your own network or on this computer are not read for agents"},
        {"ftp://lake.example/", "Only web addresses can be read"},
        {" ", "Use a web address starting with https://"},
    };
    for (const auto& [url, reason] : cases)
        EXPECT_EQ(error_of(url), reason) << url;
}

TEST_F(Web, BuildsLinkPreviews) {
    lake.on("/s", {redirect_to("/trips/lake")});
    lake.on("/trips/lake", {net::make_response("text/html; charset=utf-8", R"(
        <title> Lakes &amp; H&uuml;gel </title>
        <META property="og:description" content=""><meta name=description content='Cold&nbsp;water'>
        <meta name="description" content="later"><meta property="og:type" content="video.other">
        <meta property="og:image" content="/Cover.jpg?w=1"><link rel="IMAGE_SRC" href="side.png">
        <img src="/icons/a.png"><img src="x.SVG"><img src="data:image/png;base64,AA"><img width=80 src="small.png">
        <img width="100%" data-src="//other.example/wide.png"><img src="" data-src="never.png">
        <img data-content="no" src="/Cover.jpg?w=1"><img src="last.png)")});
    EXPECT_EQ(build_link_preview(" https://lake.example/s "),
              (Json{{"url", "https://lake.example/s"},
                    {"title", "Lakes & Hügel"},
                    {"site", "lake.example"},
                    {"host", "lake.example"},
                    {"description", "Cold water"},
                    {"images",
                     {"https://lake.example/Cover.jpg?w=1", "https://lake.example/trips/side.png",
                      "https://other.example/wide.png", "https://lake.example/trips/last.png"}},
                    {"video", true}}));
    // Pictures may be larger than pages.
    lake.on("/large.jpg", {net::make_response("image/jpeg", std::string(4 << 20, 'x'))});
    lake.on("/large", {net::make_response("text/html", std::string(4 << 20, 'x'))});
    EXPECT_EQ(build_link_preview("https://lake.example/large.jpg")["images"],
              Json::array({"https://lake.example/large.jpg"}));
    EXPECT_EQ(failure_of([] { build_link_preview("https://lake.example/large"); }), "The file is too large");
    EXPECT_EQ(failure_of([] { build_link_preview(" "); }), "Paste a web address");

    const Json tube = read_link_preview("https://www.youtube.com/watch?v=1", "",
                                        "<meta property='og:title' content='Ours'><title>Theirs</title>"
                                        "<meta property='og:site_name' content=' '>");
    EXPECT_EQ(tube["title"], "Ours");
    EXPECT_EQ(tube["site"], "youtube.com");
    EXPECT_EQ(tube["video"], true);
}

TEST_F(Web, FindsFreePhotosWithTheirCredit) {
    photos.on("/v1/images/", {{"results",
                               {{{"url", "https://lake.example/a.jpg"},
                                 {"creator", " Ann "},
                                 {"license", "by-sa"},
                                 {"license_version", "4.0"},
                                 {"foreign_landing_url", "https://lake.example/ann"}},
                                {{"url", 5}}}}});
    const Json found = search_photo_service(" a lake & hills ");
    EXPECT_EQ(photos.wait_for_request().query, "q=a%20lake%20%26%20hills&page_size=20&mature=false");
    ASSERT_EQ(found.size(), 1);
    EXPECT_EQ(found[0]["license"], "BY-SA 4.0");
    EXPECT_EQ(found[0]["thumbnail"], "https://lake.example/a.jpg");
    EXPECT_EQ(found[0]["author"], "Ann");

    photos.on("/v1/images/", {net::make_response("text/html", "busy", 429)});
    EXPECT_EQ(failure_of([] { search_photo_service("lake"); }), "The photo search answered 429");
    photos.on("/v1/images/", {net::make_response("text/html", "<html>")});
    EXPECT_EQ(failure_of([] { search_photo_service("lake"); }),
              "The photo search answered something unexpected");
    EXPECT_EQ(failure_of([] { search_photo_service("\x01 \x01"); }), "Type what the photo should show");
}

TEST_F(Web, ImportsPicturesIntoABoard) {
    TestProfile test;
    const std::string url = "https://lake.example/a.jpg";
    const Json previews = preview_picture_addresses({url, "https://lake.example/page", "no"});
    ASSERT_EQ(previews.size(), 1);
    const std::string start = "data:image/jpeg;base64,";
    base::write_file(test.folder.path / "preview.jpg",
                     base::decode_base64(previews[url].get<std::string>().substr(start.size())).value());
    EXPECT_EQ(pictures::read_pixels(test.folder.path / "preview.jpg").size, (pictures::Size{360, 180}));

    const std::string board = save_board(*test.lock(), {{"name", "Trip"}})["id"];
    const Json credit{{"author", "Ann"}, {"license", "BY"}, {"link", "https://lake.example/ann"}};
    Json photo_result = credit;
    photo_result["title"] = "A lake";
    const Json imported = import_board_images(test.profile, board,
                                              {{"urls", {url, 5, "https://lake.example/page"}},
                                               {"page", "https://lake.example/page"},
                                               {"credits", {{url, photo_result}}}});
    EXPECT_EQ(imported["failed"], 1);
    const Json& card = imported["added"][0];
    EXPECT_EQ(card["title"], "A lake");
    EXPECT_EQ(card["credit"], credit);
    EXPECT_EQ(card["url"], "https://lake.example/page");
    EXPECT_EQ((*load_board(*test.lock(), board))["cards"], imported["added"]);

    EXPECT_EQ(failure_of([&] {
                  import_board_images(test.profile, "gone", {{"urls", {url}}});
              }),
              "This board no longer exists");
    EXPECT_EQ(base::entries_of(test.folder.path / "vision").size(), 3);
}
