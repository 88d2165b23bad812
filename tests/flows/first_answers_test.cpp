#include "flows/end_to_end.h"
#include "net/hosts.h"
#include "standins/redirects.h"

using namespace testing;

namespace {

TEST_F(EndToEndTest, EveryKindOfAccountAnswers) {
    standins::Service service;
    service.on("/v1/models", Json::parse(R"({"data": [{"id": "large"}]})"));
    service.on(
        "/v1/chat/completions",
        standins::streaming({"data: {\"choices\":[{\"delta\":{\"content\":\"From the service\"}}]}\n\n",
                             "data: [DONE]\n\n"}));
    service.on("/api/tags", Json::parse(R"({"models": [{"name": "small"}]})"));
    service.on("/api/chat",
               standins::streaming({R"({"message":{"content":"From this computer"},"done":true})"}));
    script_claude(answer_with("From Claude Code"));
    standins::redirect(net::service_origin("mistral"), service.address());
    open_tavrel();

    save("accounts", {{"id", "cloud"}, {"alias", "Mistral"}, {"provider", "mistral"}, {"method", "api"}});
    tavrel->call("save_api_key", {{"id", "cloud"}, {"key", "sk-of-ann"}});
    connect({{"id", "cloud"}, {"alias", "Mistral"}, {"provider", "mistral"}, {"method", "api"}});
    connect({{"id", "local"},
             {"alias", "Ollama"},
             {"provider", "ollama"},
             {"method", "ollama"},
             {"endpoint", service.address()}});
    connect_claude();

    const struct {
        const char* account;
        const char* model;
        const char* answer;
    } roads[] = {{"cloud", "large", "From the service"},
                 {"local", "small", "From this computer"},
                 {"claude", "", "From Claude Code"}};
    for (const auto& [account, model, answer] : roads) {
        const std::string chat = call_workspace("newConversation", {{"accountId", account}})["id"];
        Json hello = message(chat, "", "Hello");
        hello.update({{"accountId", account}, {"model", model}});
        const Json task = wait_for_end(tavrel->call("create_run", hello));
        EXPECT_EQ(task["status"], "completed") << task["error"];
        const Json messages = call_workspace("conversation", {{"id", chat}})["messages"];
        ASSERT_EQ(messages.size(), 2u) << account;
        EXPECT_EQ(messages[0]["text"], "Hello");
        EXPECT_EQ(messages[1]["text"], answer);
    }
    EXPECT_THAT(service.requests().back().body, Not(HasSubstr("sk-of-ann")));
}

TEST_F(EndToEndTest, AChatGetsItsTitleAndSummaryAutomatically) {
    open_tavrel();
    connect_claude();
    const std::string chat = chat_with("ada", {{"autoApprove", true}});
    // The runs are queued. A turn has two messages, so the tenth fills what one summary covers.
    std::vector<Json> tasks;
    Json request = message(chat, "ada", "# Plant the **roses**\nAll of them");
    request["routeRole"] = "planning";  // always a separate run, never a message to the running one
    for (int turn = 0; turn < 10; ++turn)
        tasks.push_back(tavrel->call("create_run", request));
    for (const Json& task : tasks)
        EXPECT_EQ(wait_for_end(task)["status"], "completed");

    Json context;
    wait_until(
        [&] {
            context = tavrel->call("context_action", {{"conversation", chat}, {"action", "status"}});
            return context["summarizedThrough"] != 0;
        },
        "a summary");
    EXPECT_EQ(context["summarizedThrough"], 20);
    const Json conversation = call_workspace("conversation", {{"id", chat}});
    EXPECT_EQ(conversation["organization"]["title"], "Plant the roses");
    EXPECT_EQ(conversation["messages"].size(), 20u);  // the summary is not a message
}

}  // namespace
