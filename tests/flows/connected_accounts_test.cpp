#include "flows/end_to_end.h"
#include "net/form.h"
#include "net/http.h"
#include "standins/redirects.h"

using namespace testing;

namespace {

class ConnectedAccounts : public EndToEndTest {
  protected:
    ConnectedAccounts() {
        for (const char* const origin : {"https://www.linkedin.com", "https://api.linkedin.com"})
            standins::redirect(origin, linkedin.address());
        linkedin.on("/oauth/v2/accessToken",
                    Json{{"access_token", "token-of-ann"}, {"expires_in", 5'184'000}});
        linkedin.on("/v2/userinfo", Json{{"sub", "ann"}, {"name", "Ann's Bakery"}});
        linkedin.on("/v2/ugcPosts", Json{{"id", "urn:li:share:17"}});
    }
    Json account(const char* action, const Json& payload) {
        return tavrel->call("promotion_account_action", {{"action", action}, {"payload", payload}});
    }
    Json posting(const char* action, const Json& payload = Json::object()) {
        return tavrel->call("publish_action", {{"action", action}, {"payload", payload}});
    }

    // Retries while another test uses the redirect port, which is the same on the whole machine.
    Json connect_account(const Json& id) {
        Json session;
        const auto begins = [&] {
            try {
                session = account("connect", {{"id", id}});
            } catch (const Failure& failure) {
                if (!std::string_view{failure.what()}.starts_with("An authorization is already")) throw;
            }
            return session.is_object();
        };
        wait_until(begins, "the sign-in begins");
        return session;
    }
    void approve_in_browser() {
        const std::string page = tavrel->desktop_call("open")["target"];
        ASSERT_THAT(page, StartsWith("https://www.linkedin.com/oauth/v2/authorization?"));
        for (const auto& [name, value] : net::decode_fields(page.substr(page.find('?') + 1)))
            if (name == "state")
                net::send({.url = "http://127.0.0.1:53583/oauth/callback?code=yes&state=" + value});
    }

    standins::Service linkedin;
};

TEST_F(ConnectedAccounts, PublishApprovedPostsAfterABrowserSignIn) {
    open_tavrel();
    connect_claude();
    save("projects", {{"id", "shop"}, {"name", "Shop"}});
    const Json id = account("save", {{"service", "linkedin"},
                                     {"name", "LinkedIn"},
                                     {"clientId", "app"},
                                     {"clientSecret", "secret-of-ann"},
                                     {"projectId", "shop"}})["id"];
    const Json session = connect_account(id);
    approve_in_browser();
    wait_until(
        [&] {
            return account("session", {{"id", session["id"]}})["status"] == "connected";
        },
        "LinkedIn is connected");
    const Json checked = account("check", {{"id", id}});
    EXPECT_EQ(checked["identity"]["name"], "Ann's Bakery");
    EXPECT_TRUE(checked["signInEndsAt"].is_number()) << "LinkedIn wants a new sign-in after 60 days";

    const Json channel = account("createChannel", {{"id", id}})["id"];
    EXPECT_EQ(posting("testChannel", {{"id", channel}})["account"], "Ann's Bakery");

    const std::string chat = chat_with("mia", {{"projectId", "shop"}, {"publishChannels", {channel}}});
    script_claude(answer_with("```tavrel-posts\n[{\"channel\":\"LinkedIn\",\"text\":\"Fresh bread\"}]\n```"));
    Json request = message(chat, "mia", "Write a post");
    request["projectId"] = "shop";
    wait_for_end(tavrel->call("create_run", request));
    Json posts;
    wait_until([&] { return !(posts = posting("posts")).empty(); }, "Mia's post");
    posting("updatePost", {{"id", posts[0]["id"]}, {"status", "approved"}});
    wait_until([&] { return posting("tick"), (posts = posting("posts"))[0]["status"] == "sent"; },
               "the publication");
    EXPECT_EQ(posts[0]["url"], "https://www.linkedin.com/feed/update/urn:li:share:17/");
    const std::vector<net::ServerRequest> asked = linkedin.requests();
    EXPECT_EQ(std::ranges::count(asked, "/v2/ugcPosts", &net::ServerRequest::path), 1);

    // Neither the files and the error output of the app nor the data for the page may contain a key.
    EXPECT_THAT(call_workspace("bootstrap").dump(), Not(ContainsRegex("token-of-ann|secret-of-ann")));
    tavrel->finish();
    EXPECT_THAT(tavrel->errors(), Not(ContainsRegex("token-of-ann|secret-of-ann")));
    for (const auto& [name, bytes] : content_of(tavrel->folder()))
        EXPECT_TRUE(bytes.find("-of-ann") == std::string::npos) << name;
}

}  // namespace
