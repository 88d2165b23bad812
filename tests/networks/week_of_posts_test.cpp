// A week of posts on each network, with everything that can happen in one.
#include <gmock/gmock.h>

#include "networks/posts.h"
#include "promotion/publishing/answer_posts.h"
#include "promotion/publishing/posts.h"
#include "promotion/publishing/publisher.h"

using testing::ElementsAre;

namespace {

constexpr std::int64_t monday = 1'799'020'800;  // 4 January 2027, 00:00 UTC
constexpr std::int64_t day = 86'400;

struct NetworkCase {
    Json channel;
    const char* file;          // ending of the media file, which contains the post's text
    const char* publish_path;  // path of the request that publishes a post
    net::ServerResponse signed_out;
};

class WeekOfPosts : public NetworkPosts {
  protected:
    WeekOfPosts() {
        save(store::Table::settings, {{"id", "local-time"}, {"utcOffsetMinutes", 0}});
        for (const char* const path : {"/v25.0/5", "/v25.0/7", "/2/users/me"})
            service.on(path, Json{{"name", "Shop"}});
    }

    // Records the posts that the network takes from now on, and lets it answer as the test says.
    void watch(const NetworkCase& network) {
        published.clear();
        service.intercept([&](const net::ServerRequest& request) -> std::optional<net::ServerResponse> {
            record_text(request);
            if (request.path != network.publish_path || request.method == "GET") return std::nullopt;
            if (is_signed_out) return network.signed_out;
            published.push_back(last_read);
            if (!stop_when_published) return std::nullopt;
            stop_when_published->request_stop();
            return standins::silent()(request);
        });
    }
    void record_text(const net::ServerRequest& request) {
        for (const std::string& text : texts)
            if (request.body.find(text) != std::string::npos) last_read = text;
    }

    void queue_agent_posts(const NetworkCase& network, const std::string& id,
                           const std::vector<std::string>& week) {
        Json items = Json::array();
        for (std::size_t i = 0; i < week.size(); ++i) {
            texts.push_back(week[i]);
            Json item{{"channel", network.channel["name"]},
                      {"text", week[i]},
                      {"title", "Bread"},
                      {"subject", "Bread"},
                      {"to", "ana@example.com"},
                      {"at", "2027-01-0" + std::to_string(4 + i) + " 10:00"}};
            if (network.file) {
                const std::filesystem::path file = files.path / (week[i] + network.file);
                base::write_file(file, week[i]);
                item["media"] = {file.string()};
            }
            items.push_back(item);
        }
        Json task{{"id", id},
                  {"agentId", "mia"},
                  {"conversationId", network.channel["id"]},
                  {"projectId", "shop"},
                  {"status", "completed"},
                  {"workingFolderCanonical", files.path.string()},
                  {"output", "```tavrel-posts\n" + items.dump() + "\n```"}};
        save(store::Table::tasks, task);
        runs::Queue queue{shop.profile, [](const Json&, const store::ActiveWork::Entry&) {}};
        runs::FinishedRun run{shop.profile, queue, task};
        publishing::queue_answer_posts(run);
    }
    Json stored(std::string_view text) {
        for (const Json& post : publishing::newest_posts(*shop.lock()))
            if (post["text"] == text && post["channelId"] == channel_id) return post;
        return nullptr;
    }
    void set_status(std::string_view text, const char* status) {
        publishing::update_post(shop.profile, {{"id", stored(text)["id"]}, {"status", status}});
    }
    void sign_in_again(const Json& channel) {
        const std::string_view id = base::text(channel["credentials"], "connectionId");
        if (id.empty()) {
            publishing::Publisher{shop.profile, networks::all()}.check(base::text(channel, "id"));
            return;
        }
        Json account = setting(id);
        account["status"] = "authorized";
        save(store::Table::settings, account);
    }
    // Sends the posts due that day, as after a start of the app. `end` stops this while a post is being sent.
    void publish_on(std::int64_t day_of_week, std::stop_source* end = nullptr) {
        stop_when_published = end;
        clock.advance(monday + day_of_week * day + day / 2 - base::now_seconds());
        publishing::Publisher{shop.profile, networks::all()}.send_due_posts(
            0, end ? end->get_token() : std::stop_token{});
    }

    base::TestClock clock{monday};
    const TestFolder files;
    Json channel_id;
    std::vector<std::string> texts;
    std::string last_read;
    std::vector<std::string> published;
    std::atomic<bool> is_signed_out = false;
    std::stop_source* stop_when_published = nullptr;
};

TEST_F(WeekOfPosts, IsPublishedOnceDespiteCorrectionsInterruptionsAndExpiredSignIns) {
    const auto json = [](const Json& body, int status) { return standins::Service::json(body, status); };
    const net::ServerResponse ended =
        json({{"error", {{"code", 190}, {"message", "Session has expired"}}}}, 400);
    const net::ServerResponse unauthorized = json({{"title", "Unauthorized"}}, 401);
    const NetworkCase networks_to_test[] = {
        {channel("facebook", page), nullptr, "/v25.0/5/feed", ended},
        {channel("instagram", page), ".png", "/v25.0/7/media_publish", ended},
        {channel("x", x_keys), nullptr, "/2/tweets", unauthorized},
        {channel("discord", webhook), nullptr, "/api/webhooks/1/top-secret",
         json({{"code", 10015}, {"message", "Unknown Webhook"}}, 404)},
        {channel_of_account("linkedin"), nullptr, "/v2/ugcPosts", unauthorized},
        {channel_of_account("outlook"), nullptr, "/v1.0/me/messages", unauthorized},
    };
    for (const NetworkCase& network : networks_to_test) {
        SCOPED_TRACE(network.channel["platform"]);
        clock.advance(monday - base::now_seconds());
        channel_id = network.channel["id"];
        Json channel = network.channel;
        channel.update({{"enabled", true}, {"name", network.channel["platform"]}});
        save(store::Table::settings, channel);
        if (const auto account = base::optional_text(channel["credentials"], "connectionId")) {
            Json signed_in = setting(*account);
            signed_in["tokens"]["expiresAt"] = monday + 30 * day;
            save(store::Table::settings, signed_in);
        }
        save(store::Table::agents, {{"id", "mia"}, {"name", "Mia"}, {"publishChannels", {channel_id}}});
        watch(network);
        const std::string id{base::text(channel, "platform")};

        queue_agent_posts({channel, network.file}, id + "1", {"Rye", "Spelt", "Wheat", "Oats", "Seeds"});
        for (const char* const text : {"Rye", "Spelt", "Wheat", "Oats", "Seeds"})
            set_status(text, "approved");
        publish_on(0);
        // The agent Mia corrects the third post and gives the whole week again.
        queue_agent_posts({channel, network.file}, id + "2", {"Rye", "Spelt", "Figs", "Oats", "Seeds"});
        set_status("Figs", "approved");
        set_status("Wheat", "rejected");

        std::stop_source end;
        publish_on(1, &end);
        publish_on(1);
        EXPECT_EQ(stored("Spelt")["mayBeOut"], true);
        set_status("Spelt", "sent");  // the user has found it online
        publish_on(2);

        is_signed_out = true;
        publish_on(3);
        is_signed_out = false;
        publish_on(4);
        EXPECT_EQ(stored("Oats")["status"], "failed");
        EXPECT_EQ(stored("Seeds")["status"], "approved") << "the post waits for the next sign-in";
        sign_in_again(channel);
        publish_on(4);
        set_status("Oats", "approved");
        publish_on(4);
        EXPECT_THAT(published, ElementsAre("Rye", "Spelt", "Figs", "Seeds", "Oats"));
        for (const char* const text : {"Rye", "Spelt", "Figs", "Oats", "Seeds"})
            EXPECT_EQ(stored(text)["status"], "sent") << text << stored(text)["error"];
    }
}

}  // namespace
