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

struct Place {
    Json channel;
    const char* file;   // ending of the media file, which contains the post's text
    const char* takes;  // path of the request that publishes a post
    net::Answer signed_out;
};

class Week : public Posts {
  protected:
    Week() {
        save(store::Table::settings, {{"id", "local-time"}, {"utcOffsetMinutes", 0}});
        for (const char* const path : {"/v25.0/5", "/v25.0/7", "/2/users/me"})
            service.on(path, Json{{"name", "Shop"}});
    }

    // Records the posts that the network takes from now on, and lets it answer as the test says.
    void watch(const Place& place) {
        out.clear();
        service.answer_first([&](const net::Incoming& request) -> std::optional<net::Answer> {
            read(request);
            if (request.path != place.takes || request.method == "GET") return std::nullopt;
            if (is_signed_out) return place.signed_out;
            out.push_back(last_read);
            if (!ends) return std::nullopt;
            ends->request_stop();
            return standins::silent()(request);
        });
    }
    void read(const net::Incoming& request) {
        for (const std::string& text : texts)
            if (request.body.find(text) != std::string::npos) last_read = text;
    }

    void answer(const Place& place, const std::string& id, const std::vector<std::string>& week) {
        Json items = Json::array();
        for (std::size_t i = 0; i < week.size(); ++i) {
            texts.push_back(week[i]);
            Json item{{"channel", place.channel["name"]},
                      {"text", week[i]},
                      {"title", "Bread"},
                      {"subject", "Bread"},
                      {"to", "ana@example.com"},
                      {"at", "2027-01-0" + std::to_string(4 + i) + " 10:00"}};
            if (place.file) {
                const std::filesystem::path file = files.path / (week[i] + place.file);
                base::write_file(file, week[i]);
                item["media"] = {file.string()};
            }
            items.push_back(item);
        }
        Json task{{"id", id},
                  {"agentId", "mia"},
                  {"conversationId", place.channel["id"]},
                  {"projectId", "shop"},
                  {"status", "completed"},
                  {"workingFolderCanonical", files.path.string()},
                  {"output", "```tavrel-posts\n" + items.dump() + "\n```"}};
        save(store::Table::tasks, task);
        runs::Queue queue{shop.profile, [](const Json&, const store::ActiveWork::Entry&) {}};
        runs::Finished run{shop.profile, queue, task};
        publishing::queue_posts_of_answer(run);
    }
    Json stored(std::string_view text) {
        for (const Json& post : publishing::newest_posts(*shop.lock()))
            if (post["text"] == text && post["channelId"] == channel_id) return post;
        return nullptr;
    }
    void decide(std::string_view text, const char* status) {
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
    void work_until(std::int64_t day_of_week, std::stop_source* end = nullptr) {
        ends = end;
        clock.advance(monday + day_of_week * day + day / 2 - base::now_seconds());
        publishing::Publisher{shop.profile, networks::all()}.send_due(
            0, end ? end->get_token() : std::stop_token{});
    }

    base::TestClock clock{monday};
    const TestFolder files;
    Json channel_id;
    std::vector<std::string> texts;
    std::string last_read;
    std::vector<std::string> out;
    std::atomic<bool> is_signed_out = false;
    std::stop_source* ends = nullptr;
};

TEST_F(Week, OfPostsGoesOutOnceAndRightWhateverHappens) {
    const auto json = [](const Json& body, int status) { return standins::Service::json(body, status); };
    const net::Answer ended = json({{"error", {{"code", 190}, {"message", "Session has expired"}}}}, 400);
    const net::Answer unauthorized = json({{"title", "Unauthorized"}}, 401);
    const Place places[] = {
        {channel("facebook", page), nullptr, "/v25.0/5/feed", ended},
        {channel("instagram", page), ".png", "/v25.0/7/media_publish", ended},
        {channel("x", four_keys), nullptr, "/2/tweets", unauthorized},
        {channel("discord", webhook), nullptr, "/api/webhooks/1/top-secret",
         json({{"code", 10015}, {"message", "Unknown Webhook"}}, 404)},
        {channel_through("linkedin"), nullptr, "/v2/ugcPosts", unauthorized},
        {channel_through("outlook"), nullptr, "/v1.0/me/messages", unauthorized},
    };
    for (const Place& place : places) {
        SCOPED_TRACE(place.channel["platform"]);
        clock.advance(monday - base::now_seconds());
        channel_id = place.channel["id"];
        Json channel = place.channel;
        channel.update({{"enabled", true}, {"name", place.channel["platform"]}});
        save(store::Table::settings, channel);
        if (const auto account = base::optional_text(channel["credentials"], "connectionId")) {
            Json signed_in = setting(*account);
            signed_in["tokens"]["expiresAt"] = monday + 30 * day;
            save(store::Table::settings, signed_in);
        }
        save(store::Table::agents, {{"id", "mia"}, {"name", "Mia"}, {"publishChannels", {channel_id}}});
        watch(place);
        const std::string id{base::text(channel, "platform")};

        answer({channel, place.file}, id + "1", {"Rye", "Spelt", "Wheat", "Oats", "Seeds"});
        for (const char* const text : {"Rye", "Spelt", "Wheat", "Oats", "Seeds"})
            decide(text, "approved");
        work_until(0);
        // The agent Mia corrects the third post and gives the whole week again.
        answer({channel, place.file}, id + "2", {"Rye", "Spelt", "Figs", "Oats", "Seeds"});
        decide("Figs", "approved");
        decide("Wheat", "rejected");

        std::stop_source end;
        work_until(1, &end);
        work_until(1);
        EXPECT_EQ(stored("Spelt")["mayBeOut"], true);
        decide("Spelt", "sent");  // the user has found it online
        work_until(2);

        is_signed_out = true;
        work_until(3);
        is_signed_out = false;
        work_until(4);
        EXPECT_EQ(stored("Oats")["status"], "failed");
        EXPECT_EQ(stored("Seeds")["status"], "approved") << "it waits";
        sign_in_again(channel);
        work_until(4);
        decide("Oats", "approved");
        work_until(4);
        EXPECT_THAT(out, ElementsAre("Rye", "Spelt", "Figs", "Seeds", "Oats"));
        for (const char* const text : {"Rye", "Spelt", "Figs", "Oats", "Seeds"})
            EXPECT_EQ(stored(text)["status"], "sent") << text << stored(text)["error"];
    }
}

}  // namespace
