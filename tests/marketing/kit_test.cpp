#include "promotion/kit/kit.h"

#include <gmock/gmock.h>

#include "promotion/bakery.h"
#include "promotion/kit/run_kit.h"
#include "runs/preparation.h"
#include "store/chats/conversations.h"
#include "store/failure_of.h"
#include "tools/server_client.h"

using store::Table;
using testing::HasSubstr;
using testing::Not;

namespace {

TEST(MarketingKit, HasOneGuideForEachTopic) {
    const Json& topics = marketing::manifest()["topics"];
    EXPECT_EQ(topics.size(), marketing::guides().size());
    for (const Json& topic : topics) {
        const marketing::Guide* const guide = marketing::find_guide(base::text(topic, "id"));
        ASSERT_NE(guide, nullptr) << topic;
        EXPECT_THAT(std::string{guide->text}, testing::StartsWith("# ")) << topic;
    }
}

TEST(MarketingKit, IsServedOneGuideAtATime) {
    const std::vector<std::string> server_arguments{"--marketing-playbook-mcp"};
    const auto read = [](const Json& arguments) {
        return Json{{"id", 1},
                    {"method", "tools/call"},
                    {"params", {{"name", "read_playbook"}, {"arguments", arguments}}}};
    };
    const std::vector<Json> answers =
        ask_server(server_arguments, {{{"id", 1}, {"method", "initialize"}},
                                      {{"method", "notifications/initialized"}},
                                      {{"id", 2}, {"method", "tools/list"}},
                                      read({{"topic", "posting-schedule"}}),
                                      read({{"topic", "Posting-Schedule"}}),
                                      read({{"topic", "../guides/posting-schedule.md"}}),
                                      read({{"topic", "posting-schedule"}, {"more", 1}}),
                                      read(Json::object())});
    ASSERT_EQ(answers.size(), 7u);
    EXPECT_EQ(answers[0]["serverInfo"]["version"], marketing::manifest()["version"]);
    EXPECT_EQ(answers[1]["tools"][0]["inputSchema"]["properties"]["topic"]["enum"].size(),
              marketing::guides().size());
    EXPECT_EQ(
        answers[2],
        Json({{"content", {{{"type", "text"}, {"text", marketing::find_guide("posting-schedule")->text}}}}}));
    for (std::size_t wrong = 3; wrong < answers.size(); ++wrong)
        EXPECT_EQ(answers[wrong]["isError"], true) << wrong;
}

// The agent Mia does the marketing, with an agent program or with a model that only answers.
TEST(MarketingKit, IsAddedToRequestsOfPromotionAgents) {
    Bakery bakery;
    const auto ask = [&](const char* method, bool does_promotion) {
        bakery.save(Table::accounts, {{"id", "account"},
                                      {"provider", "own"},
                                      {"method", method},
                                      {"status", "connected"},
                                      {"models", {"small"}},
                                      {"capabilities", {"chat"}}});
        bakery.save(Table::agents, {{"id", "mia"}, {"name", "Mia"}, {"promotionKit", does_promotion}});
        const std::string chat = store::create_conversation(*bakery.lock(), "account", "shop", "mia");
        return runs::prepare(*bakery.lock(), bakery.folder.path,
                             {.conversation = chat,
                              .account = "account",
                              .agent = "mia",
                              .model = "small",
                              .prompt = "Make a post"});
    };
    EXPECT_FALSE(ask("ollama", false).contains("promotionKit"));
    EXPECT_THAT(ask("ollama", true)["requestMessages"].dump(), HasSubstr("no playbook tool"));

    Json task = ask("claude-code", true);
    EXPECT_THAT(task["requestMessages"].dump(), Not(HasSubstr("marketing kit")));
    EXPECT_NO_THROW(marketing::check_kit(*bakery.lock(), task));
    task["promotionKit"]["digest"] = "of last week";
    EXPECT_EQ(failure_of([&] { marketing::check_kit(*bakery.lock(), task); }),
              "The marketing kit changed after this request was prepared. Prepare the request again.");
}

}  // namespace
