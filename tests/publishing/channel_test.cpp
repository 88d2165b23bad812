#include "publishing/shop.h"

using testing::HasSubstr;

namespace publishing {
namespace {

class Channels : public Shop {
  protected:
    // Returns the error message for a valid channel with these changes.
    std::string error_with(const Json& changes) {
        return failure_of([&] { save_channel(*test.lock(), channel("new", changes)); });
    }
};

TEST_F(Channels, AreValidatedBeforeSaving) {
    const auto on_platform = [](const char* platform, const Json& credentials, const char* mode = "approve") {
        return Json{{"platform", platform}, {"credentials", credentials}, {"mode", mode}};
    };
    const Json page = {{"pageId", "12"}, {"pageToken", "t"}};
    const std::pair<Json, const char*> cases[] = {
        {Json::object(), ""},
        {{{"id", "channel:1"}}, "Invalid channel"},
        {{{"name", std::string(81, 'n')}}, "Name the channel (up to 80 characters)"},
        {{{"mode", "later"}}, "Choose whether posts go out on their own or after approval"},
        {{{"dailyLimit", 51}}, "The daily limit must be 1–50 posts"},
        {{{"dailyLimit", 1.0}}, "The daily limit must be 1–50 posts"},
        {{{"sendTime", "25:00"}}, "Enter the sending time as HH:MM"},
        {{{"platform", "X"}}, "Choose X, Facebook, Instagram, TikTok, Discord, Reddit or e-mail"},
        {on_platform("discord", {{"webhook", "https://discord.com.example/api/webhooks/1"}}),
         "Paste the Discord webhook address (https://discord.com/api/webhooks/…)"},
        {on_platform("discord", {{"webhook", "https://discord.com@example.com/api/webhooks/1"}}),
         "Paste the Discord webhook address (https://discord.com/api/webhooks/…)"},
        {on_platform("facebook", page), ""},
        {on_platform("facebook", {{"pageId", "12"}, {"pageToken", "t\nHost: example.com"}}),
         "Fill in pageToken"},
        {on_platform("facebook", {{"pageId", "12/feed"}, {"pageToken", "t"}}),
         "The Facebook Page ID is a number"},
        {on_platform("instagram", page), "Fill in igUserId"},
        {on_platform("reddit", {{"subreddit", "r/r/Some_Name1"}}), ""},
        {on_platform("reddit", {{"subreddit", "r/Some_Name1"}}, "auto"),
         "Reddit posts always wait for your approval"},
        {on_platform("reddit", {{"subreddit", "r/some-name"}}), "Enter the subreddit name, e.g. cooking"},
        {on_platform("email", {{"password", "secret"}}),
         "New password-based connections are not supported. Use provider authorization instead"},
        {on_platform("youtube", {{"connectionId", "promotion-account:1"}, {"connectionRevision", "1"}}),
         "Service connection not found"},
    };
    for (const auto& [changes, error_message] : cases)
        EXPECT_EQ(error_with(changes), error_message) << changes;
}

TEST_F(Channels, HideTheirSecretsFromThePage) {
    save(Table::settings, channel("clips", {{"platform", "tiktok"},
                                            {"credentials",
                                             {{"clientKey", "key"},
                                              {"clientSecret", "secret"},
                                              {"refreshToken", "refresh"},
                                              {"_tiktok", {{"access", "now"}}}}}}));
    const auto credentials = [&] { return load(Table::settings, "publish-channel:clips")["credentials"]; };
    Json shown = load(Table::settings, "publish-channel:clips");
    shown["credentials"] = {{"clientKey", "key"}, {"clientSecret", "saved"}, {"refreshToken", "saved"}};
    shown["name"] = "Films";

    EXPECT_EQ(save_channel(*test.lock(), shown), shown);
    EXPECT_EQ(credentials()["clientSecret"], "secret");
    EXPECT_EQ(credentials()["_tiktok"], (Json{{"access", "now"}}));

    // Tokens that were requested before the credentials changed are discarded.
    const Json before = load(Table::settings, "publish-channel:clips");
    EXPECT_TRUE(save_tokens(*test.lock(), before, {{"access", "next"}}));
    shown["credentials"].update({{"refreshToken", "other"}, {"_tiktok", {{"access", "forged"}}}});
    save_channel(*test.lock(), shown);
    EXPECT_FALSE(credentials().contains("_tiktok"));
    EXPECT_EQ(failure_of([&] {
                  save_tokens(*test.lock(), before, {{"access", "late"}});
              }),
              "TikTok authorization changed; try again with the current connection");

    shown["id"] = "publish-channel:stranger";
    EXPECT_EQ(failure_of([&] { save_channel(*test.lock(), shown); }),
              "There is no saved password for this connection");
}

TEST_F(Channels, RequireTheAccountsCurrentRevision) {
    save(Table::settings, {{"id", "promotion-account:1"},
                           {"kind", "promotion-account"},
                           {"service", "linkedin"},
                           {"status", "authorized"},
                           {"projectId", "shop"},
                           {"revision", "2"}});
    const auto with_revision = [](const char* revision) {
        return Json{
            {"platform", "linkedin"},
            {"projectId", "shop"},
            {"credentials", {{"connectionId", "promotion-account:1"}, {"connectionRevision", revision}}}};
    };
    EXPECT_EQ(error_with(with_revision("2")), "");
    EXPECT_EQ(error_with(with_revision("1")),
              "Authorize this service account and select its current connection");
}

TEST_F(Channels, DoNotSendASavedPasswordToAnotherServer) {
    Json mailbox = channel("letters", {{"platform", "email"},
                                       {"credentials",
                                        {{"imapHost", "imap.example.com"},
                                         {"smtpHost", "smtp.example.com"},
                                         {"user", "ann"},
                                         {"password", "secret"}}}});
    save(Table::settings, mailbox);
    mailbox["credentials"]["password"] = "saved";
    mailbox["name"] = "Letters";
    EXPECT_EQ(failure_of([&] { save_channel(*test.lock(), mailbox); }), "");
    mailbox["credentials"]["imapHost"] = "imap.example.org";
    EXPECT_EQ(failure_of([&] { save_channel(*test.lock(), mailbox); }),
              "A saved password cannot be moved to another service");
}

TEST_F(Channels, AreRemovedFromTheirAgentsWhenDeleted) {
    save(Table::agents, {{"id", "mia"}, {"publishChannels", {"publish-channel:x", "publish-channel:y"}}});
    remove_channel(*test.lock(), "publish-channel:x");
    EXPECT_EQ(load(Table::agents, "mia")["publishChannels"], Json::array({"publish-channel:y"}));
    EXPECT_TRUE(load_channels(*test.lock()).empty());
}

}  // namespace
}  // namespace publishing
