#include <gmock/gmock.h>

#include "app/headless.h"
#include "standins/service.h"
#include "store/test_workspace.h"

namespace {

// The real program with an agent that uses a local model. `service` stands in for the model's server.
class RunFlow : public testing::Test {
  protected:
    RunFlow() {
        service.on("/api/tags", Json::parse(R"({"models": [{"name": "small"}]})"));
        set_answer();
    }
    void set_answer() {
        service.on("/api/chat", standins::streaming({R"({"message":{"content":"Done"},"done":true})"}));
    }
    static Json workspace(HeadlessApp& program, const char* action, const Json& payload) {
        return program.call("workspace_call", {{"action", action}, {"payload", payload}});
    }
    void set_up(HeadlessApp& program, bool asks) {
        const auto save = [&](const char* kind, const Json& value) {
            workspace(program, "save", {{"kind", kind}, {"value", value}});
        };
        save("accounts", {{"id", "local"},
                          {"alias", "Local"},
                          {"provider", "ollama"},
                          {"method", "ollama"},
                          {"endpoint", service.address()}});
        ASSERT_EQ(program.call("check_account", {{"id", "local"}})["status"], "connected");
        save("agents", {{"id", "ada"},
                        {"name", "Ada"},
                        {"role", "assistant"},
                        {"accountId", "local"},
                        {"permission", "read-only"},
                        {"autoApprove", !asks}});
        chat = workspace(program, "newConversation", {{"accountId", "local"}, {"agentId", "ada"}})["id"];
    }
    Json message() const {
        return {{"conversationId", chat}, {"accountId", "local"}, {"agentId", "ada"},
                {"model", "small"},       {"prompt", "Hello"},    {"includeContext", true}};
    }
    static void wait_for(HeadlessApp& program, const Json& id, const char* status) {
        program.wait_for_line(
            [&](const Json& line) {
                const Json& payload = base::member(line, "payload");
                return base::member(payload, "id") == id && base::text_equals(payload, "status", status);
            },
            std::string{"a task that is "} + status);
    }

    standins::Service service;
    std::string chat;
};

TEST_F(RunFlow, StartsARequestOnceIfItIsApprovedTwice) {
    HeadlessApp program;
    set_up(program, true);
    const Json task = program.call("create_run", message());
    ASSERT_EQ(task["status"], "waiting-approval");

    const Json decision{{"id", task["id"]}, {"approve", true}};
    const int first = program.send("decide_run", decision);
    const int second = program.send("decide_run", decision);
    const Json answers[] = {program.wait_for_answer(first), program.wait_for_answer(second)};
    EXPECT_NE(answers[0].contains("error"), answers[1].contains("error"));
    const Json& rejected = answers[answers[0].contains("error") ? 0 : 1];
    EXPECT_EQ(rejected["error"], "Task has already been decided");

    wait_for(program, task["id"], "completed");
    EXPECT_EQ(service.requests().size(), 2u);  // the check of the account and one answer
    EXPECT_EQ(workspace(program, "task", {{"id", task["id"]}})["output"], "Done");
    EXPECT_EQ(program.desktop_call("notify")["title"], "Ada finished the task");
    EXPECT_EQ(program.error_from("cancel_run", {{"id", task["id"]}}), "This task is not running or queued");
}

TEST_F(RunFlow, TheAgentCanRunAgainAfterAKillAtAnyPoint) {
    const TestFolder home;
    const auto open = [&] { return std::make_unique<HeadlessApp>(HeadlessApp::Settings{.home = home.path}); };
    std::unique_ptr<HeadlessApp> program = open();
    set_up(*program, false);

    service.on("/api/chat", standins::stalling({R"({"message":{"content":"Half"}})"}));
    const std::function<void()> moments[] = {
        [&] { program->send("create_run", message()); },
        [&] { program->call("create_run", message()); },
        [&] {
            const std::size_t before = service.requests().size();
            program->call("create_run", message());
            service.wait_for_request(before);
        },
    };
    for (const auto& reach : moments) {
        reach();
        program->kill();
        program = open();
        workspace(*program, "bootstrap", Json::object());
    }

    set_answer();
    const Json task = program->call("create_run", message());
    wait_for(*program, task["id"], "completed");
    const Json tasks = workspace(*program, "bootstrap", Json::object())["tasks"];
    EXPECT_GE(tasks.size(), 3u);     // the first one may never have arrived
    for (const Json& one : tasks) {  // a killed one may not have started
        EXPECT_THAT(base::text(one, "status"),
                    testing::AnyOf("interrupted", "completed", "waiting-approval"));
    }
}

}  // namespace
