#include "base/time.h"
#include "flows/story.h"
#include "standins/redirects.h"

using namespace testing;

namespace {

constexpr const char* channel = "publish-channel:shop";

// A shop whose agent writes for its channel on Discord, which the test plays.
class Posts : public Story {
  protected:
    Posts() {
        standins::redirect("https://discord.com", discord.address());
        discord.on("/api/webhooks/1/key", [this](const net::Incoming& request) {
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
    // How often a post has come there.
    std::size_t arrived(const std::string& text) {
        return static_cast<std::size_t>(std::ranges::count_if(discord.requests(), [&](const auto& request) {
            return request.method == "POST" && request.body.find(text) != std::string::npos;
        }));
    }

    std::atomic<bool> is_slow = true;
    standins::Service discord;
};

}  // namespace

TEST_F(Posts, OfAWeekGoOutAtTheirTimesAndNoneTwice) {
    EXPECT_EQ(publish("testChannel", {{"id", channel}})["account"], "Shop");
    const std::string chat = chat_with("mia", {{"publishChannels", {channel}}});
    Json week = Json::array();
    for (const char* const day : {"Monday", "Tuesday", "Wednesday", "Sunday"})
        week.push_back({{"channel", "Shop"}, {"text", day}, {"at", "2099-01-05 10:00"}});
    claude_does(says("Here is your week.\n```tavrel-posts\n" + week.dump() + "\n```"));
    const Json task = end_of(write(chat, "mia", "Posts for next week, please"));
    EXPECT_EQ(task["status"], "completed");
    EXPECT_THAT(task["requestMessages"][0]["content"],
                HasSubstr("the user approves each post, max 10 posts a day"));
    EXPECT_EQ(publish("posts").size(), 4u);
    EXPECT_EQ(publish("tick"), Json::array());

    approve("Monday", {{"at", 0}});
    approve("Tuesday", {{"at", 1}});
    approve("Wednesday", {{"at", base::now_seconds() + 3}, {"exact", true}});
    approve("Sunday");
    tavrel->send("publish_action", {{"action", "tick"}, {"payload", Json::object()}});
    wait_until([&] { return arrived("Tuesday") == 1; }, "the second post");
    tavrel->kill();

    open_tavrel();
    publish("tick");
    EXPECT_EQ(post("Monday")["url"], "https://discord.com/channels/7/8/9");
    EXPECT_EQ(post("Tuesday")["status"], "failed");
    EXPECT_EQ(post("Tuesday")["mayBeOut"], true);
    wait_until([&] { return publish("tick"), arrived("Wednesday") == 1; }, "the third post");
    EXPECT_EQ(post("Sunday")["status"], "approved");
    EXPECT_THAT((std::vector{arrived("Monday"), arrived("Tuesday"), arrived("Sunday")}),
                ElementsAre(1, 1, 0));

    // The person has looked: it is not there.
    is_slow = false;
    approve("Tuesday");
    publish("tick");
    EXPECT_EQ(post("Tuesday")["status"], "sent");
    EXPECT_EQ(arrived("Tuesday"), 2u);
}
