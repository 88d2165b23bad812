#include "app/assets/assets.h"

#include <algorithm>
#include <gmock/gmock.h>

using namespace testing;

namespace {

std::string key_like(std::string_view beginning, std::string_view end) {
    for (const auto key : assets::keys())
        if (key.starts_with(beginning) && key.ends_with(end)) return std::string{key};
    ADD_FAILURE() << "no " << beginning << "…" << end;
    return {};
}

TEST(Assets, NormalizePathsAndFallBackToTheStartPage) {
    const auto page = assets::serve("/");
    EXPECT_THAT(page.body, HasSubstr("id=\"root\""));
    EXPECT_EQ(page.type, "text/html");

    const auto script = key_like("/assets/index-", ".js");
    const auto plain = assets::serve(script);
    EXPECT_EQ(plain.type, "text/javascript");
    EXPECT_EQ(plain.policy, "");
    const auto name = script.substr(std::string{"/assets/"}.size());
    for (const auto& path : {script + "?v=2#top", "/assets//" + name, "/assets/\\" + name,
                             "/./assets/" + name, "/assets/%69" + name.substr(1), script + "/"})
        EXPECT_EQ(assets::serve(path).body, plain.body) << path;

    for (const auto* path :
         {"", "/settings/accounts", "/assets/missing.js", "/assets/../index.html", "/../../etc/passwd"}) {
        EXPECT_EQ(assets::serve(path).body, page.body) << path;
        EXPECT_EQ(assets::serve(path).type, "text/html") << path;
    }
}

TEST(Assets, HaveTheirContentType) {
    for (const auto& [key, type] : std::vector<std::pair<std::string, std::string>>{
             {"/brand/tavrel-symbol.svg", "image/svg+xml"},
             {"/brand/tavrel-app.png", "image/png"},
             {"/favicon.ico", "image/vnd.microsoft.icon"},
             {"/robots.txt", "text/plain"},
             {"/build-info.json", "application/json"},
             {key_like("/assets/", ".woff2"), "application/font-woff"},
             {key_like("/assets/", ".css"), "text/css"}})
        EXPECT_EQ(assets::serve(key).type, type) << key;
}

TEST(Assets, AllowOnlyTheirOwnScripts) {
    const auto policy = assets::serve("/").policy;
    const auto scripts = std::ranges::count_if(assets::keys(), [](auto key) { return key.ends_with(".js"); });
    std::size_t sums = 0;
    for (auto at = policy.find("'sha256-"); at != std::string::npos; at = policy.find("'sha256-", at + 1))
        ++sums;
    EXPECT_EQ(sums, scripts);
    EXPECT_THAT(policy, HasSubstr("script-src 'self' 'sha256-"));
    EXPECT_THAT(policy, HasSubstr("style-src 'self' 'unsafe-inline';"));
    EXPECT_THAT(policy, HasSubstr("connect-src ipc: http://ipc.localhost;"));
}

}  // namespace
