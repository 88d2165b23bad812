// Posting to each network. One stand-in plays all of them as their documentation says.
#include <gmock/gmock.h>
#include <thread>

#include "base/time.h"
#include "networks/posts.h"
#include "promotion/connected_accounts/tokens.h"
#include "promotion/networks/drafts.h"
#include "promotion/networks/networks.h"
#include "promotion/networks/oauth1.h"
#include "promotion/publishing/api_calls.h"

using publishing::MediaItem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

TEST_F(NetworkPosts, OfEachKindAreSentOnceAndReturnTheirUrl) {
    const Json tiktok{{"clientKey", "key"}, {"clientSecret", secret}, {"refreshToken", secret}};
    const Json reddit{{"subreddit", "r/bread"},
                      {"clientId", "id"},
                      {"clientSecret", secret},
                      {"username", "ana"},
                      {"password", secret}};
    const struct {
        Json channel;
        std::vector<std::string> files;
        const char* placement;
        const char* address;
        const char* asked;
    } cases[] = {
        {channel("facebook", page),
         {"a.png", "b.jpg"},
         "feed",
         "https://www.facebook.com/5_17",
         "POST /v25.0/5/photos, POST /v25.0/5/photos, POST /v25.0/5/feed"},
        {channel("facebook", page), {"a.mp4"}, "feed", "https://www.facebook.com/17", "POST /v25.0/5/videos"},
        {channel("facebook", page),
         {"a.png"},
         "story",
         "https://www.facebook.com/5",
         "POST /v25.0/5/photos, POST /v25.0/5/photo_stories"},
        {channel("instagram", page),
         {"a.png"},
         "feed",
         "https://www.instagram.com/p/18/",
         "POST /v25.0/5/photos, GET /v25.0/17, POST /v25.0/7/media, GET /v25.0/17, GET /v25.0/17, "
         "POST /v25.0/7/media_publish, GET /v25.0/18"},
        {channel("instagram", page),
         {"a.png"},
         "story",
         "https://www.instagram.com/",
         "POST /v25.0/5/photos, GET /v25.0/17, POST /v25.0/7/media, GET /v25.0/17, "
         "POST /v25.0/7/media_publish"},
        {channel("instagram", page),
         {"a.mov"},
         "feed",
         "https://www.instagram.com/p/18/",
         "POST /v25.0/7/media, POST /ig-api-upload/v25.0/17, GET /v25.0/17, POST /v25.0/7/media_publish, "
         "GET /v25.0/18"},
        {channel("x", x_keys),
         {"a.png", "b.mp4"},
         "feed",
         "https://x.com/i/web/status/17",
         "POST /2/media/upload, POST /2/media/upload/initialize, POST /2/media/upload/m2/append, "
         "POST /2/media/upload/m2/finalize, POST /2/tweets"},
        {channel("tiktok", tiktok),
         {"a.mp4"},
         "feed",
         "https://www.tiktok.com/",
         "POST /v2/oauth/token/, POST /v2/post/publish/inbox/video/init/, PUT /video/"},
        {channel("reddit", reddit),
         {},
         "feed",
         "https://www.reddit.com/r/bread/comments/1/",
         "POST /api/v1/access_token, POST /api/submit"},
        {channel("discord", webhook),
         {"a.png"},
         "feed",
         "https://discord.com/channels/3/4/17",
         "POST /api/webhooks/1/top-secret, GET /api/webhooks/1/top-secret"},
        {channel_of_account("linkedin"),
         {"a.png"},
         "feed",
         "https://www.linkedin.com/feed/update/urn:li:share:17/",
         "GET /v2/userinfo, POST /v2/assets, PUT /mediaUpload/1, POST /v2/ugcPosts"},
        {channel_of_account("youtube"),
         {"a.mp4"},
         "feed",
         "https://www.youtube.com/watch?v=v_17",
         "POST /upload/youtube/v3/videos, PUT /upload/youtube/v3/videos"},
        {channel_of_account("gmail"),
         {"a.png"},
         "feed",
         "https://mail.google.com/mail/#drafts",
         "POST /gmail/v1/users/me/drafts"},
        {channel_of_account("outlook"),
         {"a.png"},
         "feed",
         "https://outlook.live.com/owa/?ItemID=17",
         "POST /v1.0/me/messages"},
    };
    for (const auto& [to, files, placement, address, expected] : cases) {
        const std::size_t before = request_lines().size();
        EXPECT_EQ(post(to, files, placement), address) << to["platform"];
        const std::vector<std::string> lines = request_lines();
        EXPECT_EQ(base::join({lines.begin() + static_cast<std::ptrdiff_t>(before), lines.end()}, ", "),
                  expected);
    }
    EXPECT_EQ(body("/v25.0/5/feed"), (Json{{"access_token", secret},
                                           {"attached_media[0]", R"({"media_fbid":"17"})"},
                                           {"attached_media[1]", R"({"media_fbid":"17"})"},
                                           {"message", "Fresh bread @everyone"}}));
    EXPECT_EQ(body("/2/tweets")["media"]["media_ids"], (Json{"m1", "m2"}));
    post(channel("x", x_keys), {"a.gif"});
    EXPECT_THAT(service.requests(),
                testing::Contains(testing::Field(&net::ServerRequest::body, HasSubstr("tweet_gif"))));
    EXPECT_EQ(request_for("/video/").header("content-range"), "bytes 0-2/3");
    EXPECT_THAT(request_for("/api/webhooks/1/top-secret").body,
                HasSubstr(R"("allowed_mentions":{"parse":[]})"));
}

TEST_F(NetworkPosts, UploadLongVideosInChunks) {
    constexpr std::size_t size = 65 << 20;
    post(channel("tiktok", {{"clientKey", "key"}, {"clientSecret", secret}, {"refreshToken", secret}}),
         {"a.mp4"}, "feed", size);
    std::vector<std::string> ranges;
    for (const net::ServerRequest& request : service.requests())
        if (request.method == "PUT") ranges.emplace_back(request.header("content-range"));
    ASSERT_EQ(ranges.size(), 6u);
    EXPECT_EQ(ranges[0], "bytes 0-10485759/68157440");
    EXPECT_EQ(ranges[5], "bytes 52428800-68157439/68157440") << "the last chunk contains the rest";

    post(channel("x", x_keys), {"a.mp4"}, "feed", (4 << 20) + 1);
    EXPECT_EQ(std::ranges::count(request_lines(), "POST /2/media/upload/m2/append"), 2);
}

// Error messages are stored, shown and sent in reports, so they must not contain keys.
TEST_F(NetworkPosts, AreNotRetriedAndErrorsContainNoCredentials) {
    const auto cut_off = [](const net::ServerRequest&) {
        return net::ServerResponse{.stream = [](net::Stream&) { throw std::runtime_error{"hung up"}; }};
    };
    const struct {
        Json channel;
        std::vector<std::string> files;
        const char* path;
    } cases[] = {
        {channel("facebook", page), {}, "/v25.0/5/feed"},
        {channel("instagram", page), {"a.png"}, "/v25.0/7/media_publish"},
        {channel("instagram", page), {"a.mp4"}, "/v25.0/7/media_publish"},
        {channel("x", x_keys), {}, "/2/tweets"},
        {channel("discord", webhook), {}, "/api/webhooks/1/top-secret"},
        {channel_of_account("linkedin"), {}, "/v2/ugcPosts"},
        {channel_of_account("gmail"), {}, "/gmail/v1/users/me/drafts"},
    };
    for (const auto& [to, files, path] : cases) {
        const struct {
            standins::Handler play;
            const char* kind;
        } answers[] = {
            {cut_off, publishing::may_be_published},
            {[](const net::ServerRequest&) { return net::make_response("text/html", "<h1>Sorry</h1>", 502); },
             publishing::may_be_published},
            {[](const net::ServerRequest&) {
                 return standins::Service::json({{"message", "no"}}, 403);
             },
             ""},
            {[](const net::ServerRequest&) {
                 return standins::Service::json({{"message", "too many"}}, 429);
             },
             ""},
            {[](const net::ServerRequest&) {
                 return standins::Service::json({{"message", "Unauthorized"}}, 401);
             },
             publishing::sign_in_ended},
        };
        for (const auto& [play, kind] : answers) {
            const auto times = [&, path = path] {
                return std::ranges::count(request_lines(), std::string{"POST "} + path);
            };
            const auto before = times();
            service.on(path, play);
            try {
                post(to, files);
                ADD_FAILURE() << path;
            } catch (const Failure& failure) {
                EXPECT_EQ(failure.kind, kind) << path << ": " << failure.what();
                EXPECT_THAT(failure.what(), Not(HasSubstr(secret)));
                EXPECT_THAT(failure.what(), Not(HasSubstr("token")));
            }
            EXPECT_EQ(times(), before + 1) << path;
        }
    }
}

TEST_F(NetworkPosts, AreNotPublishedIfTheNetworkIsUnreachable) {
    for (const char* const origin : {"https://graph.facebook.com", "https://api.x.com", "https://discord.com",
                                     "https://api.linkedin.com", "https://gmail.googleapis.com"})
        standins::redirect(origin, "http://127.0.0.1:1");
    for (const Json& to : {channel("facebook", page), channel("x", x_keys), channel("discord", webhook),
                           channel_of_account("linkedin"), channel_of_account("gmail")})
        EXPECT_EQ(kind_of_failure([&] { post(to, {"a.png"}); }), "") << to["platform"];
}

// Errors in the form in which Meta and Discord send them.
TEST_F(NetworkPosts, ReportExpiredSignInsAndRateLimits) {
    const auto meta = [](int code, int more, const char* message) {
        return Json{{"error", {{"code", code}, {"error_subcode", more}, {"message", message}}}};
    };
    const char* const wait = "Facebook takes no more for now; send it later";
    const struct {
        Json channel;
        const char* path;
        Json body;
        int status;
        std::string sentence;
        std::string_view kind;
    } cases[] = {
        {channel("facebook", page), "/v25.0/5/feed", meta(190, 463, "Session has expired"), 400,
         "Facebook post failed (HTTP 400)", publishing::sign_in_ended},
        {channel("facebook", page), "/v25.0/5/feed", meta(4, 0, "Application request limit reached"), 403,
         wait, ""},
        {channel("facebook", page), "/v25.0/5/feed", meta(9, 2207042, "Too many"), 400, wait, ""},
        {channel("facebook", page), "/v25.0/5/feed", meta(100, 0, "Invalid parameter"), 400,
         "Facebook post failed (HTTP 400): Invalid parameter", ""},
        {channel("discord", webhook), "/api/webhooks/1/top-secret",
         Json{{"code", 10015}, {"message", "Unknown Webhook"}}, 404, "Discord post failed (HTTP 404)",
         publishing::sign_in_ended},
    };
    for (const auto& [to, path, body, status, sentence, kind] : cases) {
        service.on(path, {standins::Service::json(body, status)});
        EXPECT_EQ(failure_of([&] { post(to, {}); }), sentence);
        EXPECT_EQ(kind_of_failure([&] { post(to, {}); }), kind) << sentence;
    }
}

TEST_F(NetworkPosts, ByMailAcceptOnlyASingleRecipient) {
    const Json gmail = channel_of_account("gmail");
    for (const char* const to : {"ana@example.com\r\nBcc: eve@example.com", "ana@example.com,eve@example.com",
                                 "Ana <ana@example.com>", "ana"}) {
        draft["to"] = to;
        EXPECT_EQ(failure_of([&] { post(gmail, {}); }), "Enter one valid recipient address") << to;
    }
    EXPECT_THAT(request_lines(), ElementsAre());
}

// The upload address comes from the service and can lead anywhere: other hosts must get neither the video nor
// the token.
TEST_F(NetworkPosts, AreUploadedOnlyToAllowedHosts) {
    for (const char* const other_url :
         {"https://rupload.facebook.com.example/ig-api-upload/17",
          "http://rupload.facebook.com/ig-api-upload/17", "https://rupload.facebook.com/ig-api-upload/18",
          "https://rupload.facebook.com/ig-api-upload/17?to=1"}) {
        service.on("/v25.0/7/media", Json{{"id", "17"}, {"uri", other_url}});
        EXPECT_EQ(failure_of([&] { post(channel("instagram", page), {"a.mp4"}); }),
                  "Instagram returned an unexpected upload destination");
    }
    service.on("/upload/youtube/v3/videos",
               {net::ServerResponse{.headers = {{"Location", "https://www.googleapis.com:8443/videos"}}}});
    EXPECT_EQ(failure_of([&] { post(channel_of_account("youtube"), {"a.mp4"}); }),
              "Service returned an unexpected upload host");
}

TEST_F(NetworkPosts, AreSentOnlyThroughTheApprovedAccount) {
    const Json gmail = channel_of_account("gmail");
    Json new_sign_in = setting("promotion-account:gmail");
    new_sign_in["revision"] = "2";
    save(store::Table::settings, new_sign_in);
    EXPECT_EQ(failure_of([&] { post(gmail, {}); }),
              "Service account changed; select and approve its current connection again");
    EXPECT_THAT(request_lines(), ElementsAre());
}

TEST_F(NetworkPosts, InGmailAreCompleteMimeMessages) {
    const auto subject = [](const std::string& message) {
        const std::size_t from = message.find("Subject: ") + 9;
        return message.substr(from, message.find("\r\nMIME") - from);
    };
    const std::string plain = networks::build_mime_message(draft, {});
    EXPECT_EQ(subject(plain),
              "=?UTF-8?B?Q2hsw6liIGplIHpww6F0a3kgYSB2b27DrSBwbyBjZWzDqSB1bGljaSwg?=\r\n "
              "=?UTF-8?B?cMWZaWrEj3RlIG9jaHV0bmF0?=");
    EXPECT_THAT(plain, HasSubstr("\r\n\r\nRnJlc2ggYnJlYWQgQGV2ZXJ5b25l\r\n"));

    // Gmail doesn't take long messages as JSON.
    post(channel_of_account("gmail"), {"a.png"}, "feed", 4 << 20);
    const net::ServerRequest long_request = request_for("/upload/gmail/v1/users/me/drafts");
    EXPECT_EQ(long_request.header("content-type"), "message/rfc822");
    const std::string beginning = long_request.body.substr(0, 1000);
    EXPECT_THAT(beginning, HasSubstr("To: ana@example.com\r\n"));
    EXPECT_THAT(beginning, HasSubstr("Content-Type: multipart/mixed; boundary="));
    EXPECT_THAT(beginning, HasSubstr("filename=a.png"));
}

TEST(OAuth1Signature, MatchesTheExamplesOfX) {
    const networks::Keys printed{"xvz1evFS4wEEPTGEFPHBog", "kAcSOqF21Fu85e7zjz7ZN2U4ZRhfV3WpwPAoE3Z7kBw",
                                 "370773112-GmHxMAgYyLbNEtIKZeRNFsMKPR9EyMZeS9weJAEb",
                                 "LswwdoUaIvS8ltyTt5jkRh4J50vUPVVHtR2YPi5kE"};
    EXPECT_THAT(networks::sign_request(printed, "POST", "https://api.x.com/1.1/statuses/update.json",
                                       {{"include_entities", "true"},
                                        {"status", "Hello Ladies + Gentlemen, a signed OAuth request!"}},
                                       "kYjzVBB8Y0ZFabxSWbWovY3uYSQ2pTgmZeNu2VS4cg", 1'318'622'958),
                HasSubstr("oauth_signature=\"Ls93hJiZbQ3akF3HF3x1Bz8%2FzU4%3D\""));
    EXPECT_EQ(networks::sign_request({"k1", "k2", "k3", "k4"}, "GET", "https://api.x.com/2/media/upload",
                                     {{"command", "STATUS"}, {"media_id", "17"}},
                                     "0123456789ab4def8123456789abcdef", 1'798'761'600),
              R"(OAuth oauth_consumer_key="k1", oauth_nonce="0123456789ab4def8123456789abcdef", )"
              R"(oauth_signature_method="HMAC-SHA1", oauth_timestamp="1798761600", oauth_token="k3", )"
              R"(oauth_version="1.0", oauth_signature="RimRPnn09CQ3ozpq7UJVMAMKAvk%3D")");
}

class Tokens : public WebServices {};

TEST_F(Tokens, RequireANewSignInIfTheirRefreshIsRejected) {
    for (const char* const path : {"/token", "/v2/oauth/token/"})
        service.on(path, {standins::Service::json({{"error", "invalid_grant"}}, 400)});
    const Json drive = account("drive", 60);
    const Json tiktok = channel("tiktok", {{"clientKey", "key"}, {"refreshToken", "r"}});
    save(store::Table::settings, tiktok);
    const std::function<void()> renewals[] = {
        [&] { connected_accounts::token_of_account(shop.profile, drive); },
        [&] { connected_accounts::token_of_channel(shop.profile, tiktok); },
    };
    for (const auto& ask : renewals) {
        try {
            ask();
            ADD_FAILURE();
        } catch (const Failure& failure) {
            EXPECT_EQ(failure.kind, publishing::sign_in_ended) << failure.what();
        }
    }
}

// X and Google accept a refresh token only once. A second request with it would lose the account.
TEST_F(Tokens, AreRefreshedOnceForConcurrentCallers) {
    const auto renewing = [](const net::ServerRequest& request) {
        std::this_thread::sleep_for(std::chrono::milliseconds{50});
        const bool is_current = request.body.find("refresh_token=old-refresh") != std::string::npos;
        return standins::Service::json(
            {{"access_token", "new-token"}, {"refresh_token", "new-refresh"}, {"expires_in", 7200}},
            is_current ? 200 : 400);
    };
    const auto request_twice = [](const std::function<std::string()>& ask) {
        std::string other;
        std::jthread second{[&] { other = ask(); }};
        const std::string first_token = ask();
        second.join();
        EXPECT_EQ(first_token, "new-token");
        EXPECT_EQ(other, "new-token");
    };
    for (const char* const path : {"/token", "/2/oauth2/token", "/v2/oauth/token/"})
        service.on(path, renewing);

    const Json ended = account("drive", 60);
    request_twice([&] { return connected_accounts::token_of_account(shop.profile, ended); });

    for (const char* const platform : {"x", "tiktok"}) {
        Json ours = channel(platform, {{"apiKey", "app"}, {"clientKey", "app"}, {"apiSecret", "s"}});
        ours["credentials"][platform == std::string_view{"x"} ? "_x" : "_tiktok"] = {
            {"binding", publishing::fingerprint_of_keys(ours)},
            {"accessToken", "old-token"},
            {"refreshToken", "old-refresh"},
            {"expiresAt", base::now_seconds() + 60}};
        save(store::Table::settings, ours);
        request_twice([&] { return connected_accounts::token_of_channel(shop.profile, ours); });
    }
    EXPECT_THAT(request_lines(), ElementsAre("POST /token", "POST /2/oauth2/token", "POST /v2/oauth/token/"));
    EXPECT_EQ(setting("promotion-account:drive")["tokens"]["refresh_token"], "new-refresh");

    // After a sign-in to X, requests need no signature.
    service.on("/2/users/me", Json{{"data", {{"username", "shop"}}}});
    const auto x = std::ranges::find(networks::all(), "x", &publishing::Network::platform);
    EXPECT_EQ(x->check(shop.profile, setting("publish-channel:x"), {}), "@shop");
    EXPECT_EQ(request_for("/2/users/me").header("authorization"), "Bearer new-token");
}

// A reused connection can break after the network has taken the post, which would then be sent again.
TEST(PublishingRequests, AreNotRepeatedOnABrokenConnection) {
    const standins::RawPort port{"HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\n{}", true};
    ASSERT_EQ(net::send({.url = port.address()}).status, 200);
    const net::Request post{.url = port.address(), .method = "POST", .body = "Fresh bread"};
    publishing::call_api(post, {.network = "X", .label = "X post", .publishes = true});
    EXPECT_EQ(port.request_count(), 2);
}

TEST(PublishingRequests, MayBePublishedIfTheConnectionIsClosed) {
    const standins::RawPort closing{""};
    const net::Request post{.url = closing.address(), .method = "POST", .body = "Fresh bread"};
    try {
        publishing::call_api(post, {.network = "X", .label = "X post", .publishes = true});
        FAIL();
    } catch (const Failure& failure) {
        EXPECT_EQ(failure.kind, publishing::may_be_published);
    }
}

class PostStatistics : public WebServices {};

TEST_F(PostStatistics, ListTheLatestPostsAndReportMissingPermissions) {
    service.on("/v25.0/7/media", Json{{"data", Json::array({{{"id", "1"},
                                                             {"timestamp", "2025-03-01T09:30:00+0100"},
                                                             {"media_product_type", "REELS"},
                                                             {"like_count", 4},
                                                             {"caption", std::string(130, 'a')}},
                                                            {{"id", "2"}, {"media_type", "IMAGE"}}})}});
    service.on("/v25.0/1/insights", [](const net::ServerRequest& request) {
        EXPECT_EQ(request.parameter("metric"), "reach,saved,shares,views");
        return standins::Service::json(
            {{"data", Json::array({{{"name", "reach"}, {"values", Json::array({{{"value", 90}}})}}})}});
    });
    service.on("/v25.0/2/insights", {standins::Service::json({{"error", {{"message", "no right"}}}}, 400)});
    const Json results = networks::read_post_statistics(shop.profile, channel("instagram", page));
    const Json& items = results["items"];
    ASSERT_EQ(items.size(), 2);
    EXPECT_EQ(items[0]["at"], 1'740'817'800);
    EXPECT_EQ(items[0]["reach"], 90);
    EXPECT_EQ(items[0]["text"], std::string(120, 'a'));
    EXPECT_EQ(items[1]["type"], "IMAGE");
    EXPECT_FALSE(items[1].contains("reach"));
    EXPECT_EQ(results["notice"],
              "Reach and saves are missing: reconnect Instagram with the insights permission to see them.");
}

}  // namespace
