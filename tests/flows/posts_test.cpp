#include <fstream>

#include "base/time.h"
#include "flows/end_to_end.h"
#include "standins/redirects.h"

using namespace testing;

namespace {

constexpr const char* channel = "publish-channel:shop";

// A shop whose agent writes posts for a Discord channel. The test stands in for Discord.
class Posts : public EndToEndTest {
  protected:
    Posts() {
        standins::redirect("https://discord.com", discord.address());
        discord.on("/api/webhooks/1/key", [this](const net::ServerRequest& request) {
            if (request.method == "GET")
                return standins::Service::json({{"name", "Shop"}, {"guild_id", "7"}});
            if (request.body.find("Tuesday") != std::string::npos && is_slow)
                return standins::silent()(request);
            return standins::Service::json({{"id", "9"}, {"channel_id", "8"}});
        });
        open_tavrel();
        connect_claude();
        publish("saveChannel",
                {{"value",
                  {{"id", channel},
                   {"platform", "discord"},
                   {"name", "Shop"},
                   {"mode", "approve"},
                   {"dailyLimit", 10},
                   {"credentials", {{"webhook", "https://discord.com/api/webhooks/1/key"}}}}}});
    }
    Json publish(const char* action, const Json& payload = Json::object()) {
        return tavrel->call("publish_action", {{"action", action}, {"payload", payload}});
    }
    Json post(const std::string& text) {
        for (Json& post : publish("posts"))
            if (post["text"] == text) return std::move(post);
        return nullptr;
    }
    void approve(const std::string& text, const Json& more = Json::object()) {
        Json change{{"id", post(text)["id"]}, {"status", "approved"}, {"text", text}};
        change.update(more);
        publish("updatePost", change);
    }
    // Returns how often Discord has received a post with this text.
    std::size_t count_received(const std::string& text) {
        return static_cast<std::size_t>(std::ranges::count_if(discord.requests(), [&](const auto& request) {
            return request.method == "POST" && request.body.find(text) != std::string::npos;
        }));
    }

    // Overwrites part of the workspace and repairs it. Some records are lost, others are from an older copy.
    void damage_and_repair() {
        EXPECT_EQ(tavrel->finish(), 0);
        const std::filesystem::path file = tavrel->folder() / "workspace.sqlite3";
        {
            std::fstream opened{file, std::ios::in | std::ios::out | std::ios::binary};
            opened.seekp(static_cast<std::streamoff>(std::filesystem::file_size(file) / 3));
            opened << std::string(std::filesystem::file_size(file) / 2, '\x5a');
        }
        open_tavrel();
        ASSERT_TRUE(tavrel->call("startup_database_status")["error"].is_string());
        tavrel->call("db_health", {{"action", "repair"}, {"salvage", true}});
        tavrel->call("db_health", {{"action", "restart"}});
        tavrel->desktop_call("restart");
        EXPECT_EQ(tavrel->finish(), 0);
        open_tavrel();
        ASSERT_EQ(tavrel->call("startup_database_status")["error"], nullptr);
    }

    std::atomic<bool> is_slow = true;
    standins::Service discord;
};

}  // namespace

TEST_F(Posts, ArePublishedOnceAtTheirTimes) {
    EXPECT_EQ(publish("testChannel", {{"id", channel}})["account"], "Shop");
    const std::string chat = chat_with("mia", {{"publishChannels", {channel}}});
    Json week = Json::array();
    for (const char* const day : {"Monday", "Tuesday", "Wednesday", "Sunday"})
        week.push_back({{"channel", "Shop"}, {"text", day}, {"at", "2099-01-05 10:00"}});
    script_claude(answer_with("Here is your week.\n```tavrel-posts\n" + week.dump() + "\n```"));
    const Json task = wait_for_end(send_message(chat, "mia", "Posts for next week, please"));
    EXPECT_EQ(task["status"], "completed");
    EXPECT_THAT(task["requestMessages"][0]["content"],
                AllOf(HasSubstr("the user approves each post, max 10 posts a day"),
                      HasSubstr("An answer brings 20 posts at most")));
    EXPECT_EQ(publish("posts").size(), 4u);
    EXPECT_EQ(publish("tick"), Json::array());

    approve("Monday", {{"at", 0}});
    approve("Tuesday", {{"at", 1}});
    approve("Wednesday", {{"at", base::now_seconds() + 3}, {"exact", true}});
    approve("Sunday");
    tavrel->send("publish_action", {{"action", "tick"}, {"payload", Json::object()}});
    wait_until([&] { return count_received("Tuesday") == 1; }, "the second post");
    tavrel->kill();

    open_tavrel();
    publish("tick");
    EXPECT_EQ(post("Monday")["url"], "https://discord.com/channels/7/8/9");
    EXPECT_EQ(post("Tuesday")["status"], "failed");
    EXPECT_EQ(post("Tuesday")["mayBeOut"], true);
    wait_until([&] { return publish("tick"), count_received("Wednesday") == 1; }, "the third post");
    EXPECT_EQ(post("Sunday")["status"], "approved");
    EXPECT_THAT((std::vector{count_received("Monday"), count_received("Tuesday"), count_received("Sunday")}),
                ElementsAre(1, 1, 0));

    // The user has checked that the post is not online.
    is_slow = false;
    approve("Tuesday");
    publish("tick");
    EXPECT_EQ(post("Tuesday")["status"], "sent");
    EXPECT_EQ(count_received("Tuesday"), 2u);
}

TEST_F(Posts, AreNotPublishedAgainAfterARepair) {
    const std::string chat = chat_with("mia", {{"publishChannels", {channel}}});
    Json week = Json::array();
    std::vector<std::string> texts;
    for (int i = 0; i < 10; ++i) {
        texts.push_back("Bread " + std::to_string(i) + ' ' + std::string(1500, 'a'));
        week.push_back({{"channel", "Shop"}, {"text", texts.back()}, {"at", "2099-01-05 10:00"}});
    }
    script_claude(answer_with("Here it is.\n```tavrel-posts\n" + week.dump() + "\n```"));
    wait_for_end(send_message(chat, "mia", "Ten posts, please"));
    for (const std::string& text : texts)
        approve(text, {{"at", base::now_seconds() + 2}, {"exact", true}});
    call_workspace("backup");
    wait_until([&] { return publish("tick"), post(texts.back())["status"] == "sent"; }, "all ten posts");

    damage_and_repair();
    publish("tick");
    std::size_t from_copy = 0;
    for (const std::string& text : texts) {
        EXPECT_EQ(count_received(text), 1u) << text.substr(0, 7);
        const Json found = post(text);
        const bool asks = base::flag(found, "mayBeOut");  // the user has to check whether the post is online
        EXPECT_TRUE(asks || base::text_equals(found, "status", "sent")) << found;
        from_copy += asks;
    }
    EXPECT_GT(from_copy, 0u) << "no post was restored from the backup, so this test has checked nothing";
}
