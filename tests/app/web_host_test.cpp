#include <future>
#include <gtest/gtest.h>
#include <tavrel_version.h>

#include "app/headless.h"
#include "base/ids.h"
#include "base/text.h"
#include "net/http.h"
#include "net/url.h"

namespace {

class Browser {
  public:
    explicit Browser(std::string origin) : origin_(std::move(origin)) {}

    net::Response get(const std::string& path, net::Headers more = {}) {
        return send("GET", path, {}, std::move(more));
    }
    net::Response call(const Json& message, net::Headers more = {}) {
        return send("POST", "/bridge/call", base::serialize_json(message), std::move(more));
    }
    net::Response send(const std::string& method, const std::string& path, std::string body,
                       net::Headers headers) {
        if (!cookie.empty()) headers.emplace_back("Cookie", cookie);
        return net::send({.url = origin_ + path,
                          .method = method,
                          .headers = std::move(headers),
                          .body = std::move(body)});
    }

    std::string cookie;

  private:
    std::string origin_;
};

TEST(WebHost, AdmitsOneBrowserAndServesPagesCallsAndEvents) {
    HeadlessApp program{{.home = {}, .environment = {}, .arguments = {"--http", "0"}}};
    const Json line =
        program.wait_for_line([](const Json& given) { return given.contains("address"); }, "address");
    const net::Url address = *net::parse_url(line["address"].get<std::string>());
    const Json version{{"command", "app_version"}, {"args", Json::object()}};

    Browser browser{address.origin()};
    EXPECT_EQ(browser.get("/").status, 403);
    EXPECT_EQ(browser.get("/?token=guess").status, 403);
    EXPECT_EQ(browser.call(version).status, 403);

    const net::Response entrance = browser.get(address.target());
    EXPECT_EQ(entrance.status, 303);
    const std::string given{entrance.header("Set-Cookie")};
    EXPECT_TRUE(given.ends_with("; Path=/; HttpOnly; SameSite=Strict")) << given;
    EXPECT_EQ(browser.get(address.target()).status, 403);  // the token is used up

    browser.cookie = given.substr(0, given.find(';'));
    const net::Response page = browser.get("/");
    EXPECT_EQ(page.status, 200);
    EXPECT_NE(page.header("Content-Security-Policy").find("connect-src 'self'"), std::string_view::npos);
    EXPECT_EQ(browser.call(version).body, R"({"result":")" + std::string{platform::version} + R"("})");
    EXPECT_EQ(browser.call({{"command", "nothing"}}).body,
              R"({"error":"Command nothing not allowed by ACL"})");
    EXPECT_EQ(browser.call(version, {{"Origin", "https://example.com"}}).status, 403);
    EXPECT_EQ(browser.call(version, {{"Host", "example.com"}}).status, 403);

    // The page gets the pictures in records as addresses of files, which other clients can't open.
    const auto act = [&](const char* action, const Json& payload) {
        const Json given{{"command", "workspace_call"}, {"args", {{"action", action}, {"payload", payload}}}};
        return (*base::parse_json(browser.call(given).body))["result"];
    };
    const Json agent{
        {"id", "ada"}, {"name", "Ada"}, {"avatar", "data:image/gif;base64," + std::string(4000, 'A')}};
    act("save", {{"kind", "agents"}, {"value", agent}});
    Json shown = act("bootstrap", {{"short", ""}})["lists"]["agents"]["records"][0];
    const std::string picture = shown["avatar"];
    EXPECT_EQ(browser.get(picture).header("Content-Type"), "image/gif");
    EXPECT_EQ(browser.get(picture).body.size(), 3000);
    EXPECT_EQ(browser.get("/bridge/picture/none/1").status, 404);
    EXPECT_EQ(Browser{address.origin()}.get(picture).status, 403);
    shown["name"] = "Eve";
    act("save", {{"kind", "agents"}, {"value", shown}});
    const Json stored = act("bootstrap", {})["agents"][0];
    EXPECT_EQ(stored["name"], "Eve");
    EXPECT_EQ(stored["avatar"], agent["avatar"]);

    // Videos have such addresses too, once a command has shown them.
    act("save", {{"kind", "projects"}, {"value", {{"id", "shop"}, {"name", "Shop"}}}});
    const auto media = [&](const char* action, const Json& payload) {
        const Json given{{"command", "promotion_media_action"},
                         {"args", {{"action", action}, {"payload", payload}}}};
        return (*base::parse_json(browser.call(given).body))["result"];
    };
    const std::string clip =
        media("importBytes",
              {{"projectId", "shop"}, {"name", "clip.mp4"}, {"base64", base::base64("0123456789")}})["id"];
    const std::string file = media("list", {{"projectId", "shop"}})[0]["path"];
    const std::string picture_url = "/bridge/shown/" + net::percent_encode(file);
    EXPECT_EQ(browser.get(picture_url).status, 404);
    EXPECT_EQ(media("show", {{"id", clip}}), file);
    EXPECT_EQ(browser.get(picture_url, {{"Range", "bytes=7-"}}).body, "789");
    EXPECT_EQ(Browser{address.origin()}.get(picture_url).status, 403);

    std::promise<std::string> first;
    const net::Request events{.url = address.origin() + "/bridge/events",
                              .headers = {{"Cookie", browser.cookie}},
                              .on_data = [&](std::string_view piece) {
                                  first.set_value(std::string{piece});
                                  return false;
                              }};
    EXPECT_EQ(net::send(events).status, 200);
    EXPECT_EQ(first.get_future().get(), ": listening\n\n");
    EXPECT_EQ(program.finish(), 0);
}

}  // namespace
