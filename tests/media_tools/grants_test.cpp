#include <gmock/gmock.h>

#include "promotion/bakery.h"
#include "runs/attachments.h"
#include "runs/preparation.h"
#include "store/agent_record.h"
#include "store/chats/conversations.h"

using store::Table;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
namespace fs = std::filesystem;

namespace {

class RunMedia : public testing::Test {
  protected:
    RunMedia() {
        bakery.save(Table::projects, {{"id", "café"}, {"name", "Café"}});
        bakery.save(Table::accounts, {{"id", "claude"},
                                      {"provider", "anthropic"},
                                      {"method", "claude-code"},
                                      {"profile", "own"},
                                      {"status", "connected"},
                                      {"capabilities", {"chat"}}});
        bakery.save(Table::agents, mia);
        chat = store::create_conversation(*bakery.lock(), "claude", "shop", "mia");
    }
    Json prepare_request(std::vector<std::string> files = {}, const Json& purpose = Json::object()) {
        return runs::prepare(*bakery.lock(), bakery.folder.path,
                             {.conversation = chat,
                              .account = "claude",
                              .agent = "mia",
                              .prompt = "Make a post",
                              .files = std::move(files),
                              .purpose = purpose});
    }
    Bakery bakery;
    Json mia{{"id", "mia"}, {"name", "Mia"}, {"promotionKit", true}, {"projects", {"café", "gone", "shop"}}};
    std::string chat;
};

TEST_F(RunMedia, ComesFromTheAgentsProjects) {
    const std::string bread = bakery.copy("bread.jpg");
    bakery.save(Table::settings, {{"id", "promotion-account:1"},
                                  {"projectId", "café"},
                                  {"status", "authorized"},
                                  {"service", "drive"},
                                  {"rootId", "photos"},
                                  {"tokens", "secret"}});
    Json task = prepare_request();
    EXPECT_EQ(task["mediaProjectNames"],
              Json::parse(R"([{"id":"shop","name":"Shop"},{"id":"café","name":"Café"}])"));
    EXPECT_THAT(base::texts(task, "mediaAssets"), ElementsAre(bread));
    EXPECT_EQ(task["mediaSources"][0]["rootId"], "photos");
    EXPECT_THAT(task["mediaSources"].dump(), Not(HasSubstr("secret")));
    EXPECT_EQ(task["mediaPreparation"], true);

    for (const char* const project : {"shop", "café"})
        bakery.save(Table::settings, {{"id", std::string{"promotion-media:"} + project}, {"enabled", false}});
    task = prepare_request();
    EXPECT_EQ(task["mediaAgent"], true);
    EXPECT_FALSE(task.contains("mediaPreparation"));

    mia["promotionKit"] = false;
    bakery.save(Table::agents, mia);
    EXPECT_FALSE(prepare_request().contains("mediaAgent"));
}

// The user sends a photo and refers to it in the next message.
TEST_F(RunMedia, StaysAvailableInLaterMessages) {
    bakery.save(Table::settings, {{"id", "promotion-media:shop"}, {"enabled", false}});
    const fs::path photo = bakery.file("rolls.jpg");
    const fs::path letter = bakery.file("letter.txt");
    Json first = runs::prepare_attachments(bakery.profile, prepare_request({photo, letter}), {photo, letter});
    ASSERT_EQ(first["mediaChatAssets"].size(), 1u);
    EXPECT_EQ(first["mediaPreparation"], true);
    const Json copy = bakery.load(Table::attachments, first["mediaChatAssets"][0].get<std::string>());
    EXPECT_TRUE(promotion::asset_granted_to_run(*bakery.lock(), first, std::make_shared<const Json>(copy)));

    EXPECT_FALSE(prepare_request().contains("mediaChatAssets"));  // the first request is not approved yet
    const Json again = prepare_request({}, {{"mediaChatAssets", {copy["id"], "gone"}}});
    EXPECT_EQ(again["mediaChatAssets"], Json::array({copy["id"]})) << "a repeated request keeps its files";
    EXPECT_EQ(again["mediaPreparation"], true);
    first["status"] = "completed";
    bakery.save(Table::tasks, first);
    EXPECT_EQ(prepare_request()["mediaChatAssets"], Json::array({copy["id"]}));
    chat = store::create_conversation(*bakery.lock(), "claude", "shop", "mia");
    EXPECT_FALSE(prepare_request().contains("mediaChatAssets"));
}

// A team shares the photo that came with the request, and what its members have made of it.
TEST_F(RunMedia, IsSharedWithinATeam) {
    const std::string photo = bakery.copy("rolls.jpg", "team-run:1");
    const std::string collage = bakery.copy("collage.jpg", "first");
    bakery.save(Table::settings,
                {{"id", "team-run:1"}, {"taskIds", {"first"}}, {"mediaChatAssets", {photo}}});
    bakery.save(Table::settings, {{"id", "promotion-media:shop"}, {"enabled", false}});
    const auto prepare = [&](const Json& purpose) {
        return runs::prepare(*bakery.lock(), bakery.folder.path,
                             {.conversation = chat,
                              .account = "claude",
                              .agent = "mia",
                              .prompt = "Review",
                              .purpose = purpose});
    };
    Json purpose{{"teamRunId", "team-run:1"}, {"teamStage", "review"}};
    EXPECT_FALSE(prepare(purpose).contains("mediaPreparation"));
    purpose["mediaAgent"] = true;
    EXPECT_THAT(base::texts(prepare(purpose), "mediaChatAssets"), ElementsAre(photo, collage));
}

TEST_F(RunMedia, IsOnlyForAgentsThatPublish) {
    const auto db = bakery.lock();
    for (const char* const platform : {"email", "linkedin"})
        save_record(*db, Table::settings,
                    {{"id", std::string{"publish-channel:"} + platform}, {"platform", platform}});
    const std::pair<Json, bool> agents[] = {
        {{{"promotionKit", false}, {"publishChannels", {"publish-channel:linkedin"}}}, false},
        {{{"promotionKit", true}}, true},
        {{{"publishChannels", Json::array()}}, false},
        {{{"publishChannels", {"publish-channel:email"}}}, false},
        {{{"publishChannels", {"publish-channel:email", "publish-channel:linkedin"}}}, true},
        {{{"publishChannels", {"publish-channel:gone"}}}, true}};
    for (const auto& [agent, does] : agents)
        EXPECT_EQ(store::does_promotion(*db, agent), does) << agent;
}

}  // namespace
