#include "providers/gemini/gemini.h"

#include <gmock/gmock.h>

#include "accounts/api_key.h"
#include "base/toml.h"
#include "providers/acp/acp.h"
#include "providers/turn.h"
#include "runs/test_profile.h"
#include "standins/agent.h"
#include "store/failure_of.h"
#include "store/records.h"

using namespace testing;
using store::Table;

namespace {

// An account with a stand-in for Gemini CLI that replays recorded output and notes the content of its home.
class GeminiRuns : public Test {
  protected:
    GeminiRuns() {
        std::filesystem::create_directories(project);
        store::save_record(*test.lock(), Table::accounts, account);
        accounts::save_api_key(*test.workspace, "gemini", "key-1");
    }
    providers::Turn run_turn(const std::string& script, const Json& changes = Json::object()) {
        gemini.set_script(
            "note $GEMINI_CLI_HOME/.gemini/settings.json\n"
            "note $GEMINI_CLI_HOME/.gemini/policies/tavrel.toml\n"
            "note $GEMINI_CLI_HOME/.gemini/policies/user-1.toml\n"
            "note $GEMINI_CLI_HOME/.gemini/policies/excluded-by-project.toml\n" +
            script);
        Json task{{"id", "task-1"},
                  {"accountId", "gemini"},
                  {"status", "running"},
                  {"historyScope", "*"},
                  {"requestMessages", Json::array({{{"role", "user"}, {"content", "go"}}})}};
        task.update(changes);
        providers::Run run{test.profile, task, test.active.begin("run:task-1")};
        providers::Turn turn = providers::run_turn(run);
        done = run.task();
        return turn;
    }
    Json work(const char* access) const {
        return {{"executionMode", "work"}, {"access", access}, {"workingFolderCanonical", project.string()}};
    }
    Json call() const { return gemini.calls().front(); }
    std::string recorded_file(const std::string& name) const {
        std::string last;
        for (const Json& entry : gemini.calls())
            if (base::text(entry, "noted").ends_with(name)) last = base::text(entry, "text");
        return last;
    }

    TestProfile test;
    AgentStandIn gemini{test.folder.path / "bin", "gemini"};
    const std::filesystem::path project = test.folder.path / "Smith, Jones";
    const Json account{{"id", "gemini"},
                       {"method", "gemini-cli"},
                       {"profile", "isolated"},
                       {"executable", gemini.program().string()}};
    const std::string file =
        "play " + (platform::executable_path().parent_path() / "standins/gemini").string();
    Json done;
};

TEST_F(GeminiRuns, ReturnStreamedAnswerUsageAndSteps) {
    const auto piece = [](const std::string& text) {
        return "print " + Json{{"type", "message"}, {"role", "assistant"}, {"content", text}}.dump() + "\n";
    };
    const std::string tool =
        R"(print {"type":"tool_use","tool_name":"read_file","parameters":{"file_path":"/a"}})"
        "\n";
    const providers::Turn turn = run_turn(tool + piece("I lo") + piece("ok.") + tool + piece("Done.") +
                                          R"(print {"type":"result","status":"success","stats":)"
                                          R"({"input_tokens":100,"cached":40,"total_tokens":130}})");
    EXPECT_EQ(turn.answer, "I look.\n\nDone.");
    EXPECT_EQ(turn.usage["totalTokens"], 130);
    EXPECT_EQ(turn.usage["cacheReadTokens"], 40);
    EXPECT_EQ(turn.usage["coverage"], "complete");
    EXPECT_EQ(done["activity"][0]["text"], "/a");

    run_turn(R"(print {"type":"tool_use","tool_name":"mcp_tavrel_work_programs_execute","tool_id":"1",)"
             R"("parameters":{"program":"make","args":["all"]}})"
             "\n" +
             piece("Done.") + R"(print {"type":"result","status":"success"})");
    EXPECT_EQ(done["activity"][0]["kind"], "terminal");
    EXPECT_EQ(done["activity"][0]["text"], "make all");

    EXPECT_THAT(run_turn(file + "/file.jsonl").answer, StartsWith("Hello from the stand-in"));
    EXPECT_THAT(failure_of([&] { run_turn(file + "/limit-reached.jsonl"); }),
                HasSubstr("You have exhausted your daily quota"));
}

TEST_F(GeminiRuns, GetTheirRestrictionsInASeparateHome) {
    const std::string play = file + "/file.jsonl";
    const std::filesystem::path own = test.folder.path / "profiles/gemini/.gemini";
    std::filesystem::create_directories(own);
    base::write_file(own / "settings.json",
                     R"({"ui":{"theme":"Dark"},"hooks":{"BeforeTool":[]},"mcpServers":{"mine":{}}})");
    run_turn(play, work("folder"));
    EXPECT_THAT(base::texts(call(), "arguments"), IsSupersetOf({"--approval-mode", "auto_edit"}));
    // Settings in the project can't start commands or send the key to another host.
    EXPECT_NE(call()["folder"], project.string());
    EXPECT_EQ(call()["environment"]["GEMINI_API_KEY"], "key-1");
    const Json settings = *base::parse_json(recorded_file("settings.json"));
    EXPECT_EQ(settings["context"]["includeDirectories"], Json::array({project.string()}));
    EXPECT_EQ(settings["security"]["auth"]["selectedType"], "gemini-api-key");
    EXPECT_EQ(settings["ui"]["theme"], "Dark");
    EXPECT_FALSE(settings.contains("hooks") || settings["mcpServers"].contains("mine")) << settings;
    EXPECT_THAT(recorded_file("tavrel.toml"),
                AllOf(HasSubstr("exit_plan_mode"), HasSubstr("\"mcp_tavrel_history_search_history\"")));
    EXPECT_FALSE(std::filesystem::exists(std::string{call()["environment"]["GEMINI_CLI_HOME"]}));
}

TEST_F(GeminiRuns, CannotCopyProjectsWithoutTheRightToChangeFiles) {
    run_turn(file + "/file.jsonl", {{"projectSources", {{"base", "/projects"}, {"allowed", {"garden"}}}}});
    const Json settings = *base::parse_json(recorded_file("settings.json"));
    EXPECT_EQ(settings["mcpServers"]["tavrel_projects"]["args"].back(), "-") << settings;
}

// No mode guarantees this, because permissions in the user's own Gemini CLI settings take precedence.
TEST_F(GeminiRuns, DenyAllChangesToAnAgentThatOnlyAnswers) {
    run_turn(file + "/file.jsonl");
    const Json policy = base::parse_toml(recorded_file("tavrel.toml")).value();
    std::vector<std::string> refused;
    for (const Json& rule : policy["rule"]) {
        if (rule["decision"] != "deny" || rule.contains("argsPattern")) continue;
        const Json& tools = rule["toolName"];
        for (const Json& tool : tools.is_array() ? tools : Json::array({tools}))
            refused.push_back(tool);
    }
    EXPECT_THAT(refused, IsSupersetOf({"run_shell_command", "write_file", "replace", "enter_plan_mode"}));
}

TEST_F(GeminiRuns, AllowEverythingOnlyWithFullAccess) {
    const std::pair<Json, const char*> cases[] = {
        {work("full"), "yolo"}, {work("folder"), "auto_edit"}, {Json{{"access", "full"}}, "default"}};
    for (const auto& [changes, mode] : cases) {
        run_turn(file + "/file.jsonl", changes);
        Json last;
        for (const Json& entry : gemini.calls())
            if (entry.contains("arguments")) last = entry;
        EXPECT_EQ(last["arguments"][3], mode) << changes;
        EXPECT_EQ(last["folder"] == project.string(), std::string{mode} == "yolo") << changes;
        EXPECT_EQ(recorded_file("tavrel.toml").find("web_fetch") != std::string::npos,
                  changes != work("full"))
            << changes;
    }
}

TEST_F(GeminiRuns, GetNoDisabledToolsEvenWithFullAccess) {
    Json task = work("full");
    task["toolsOff"] = {"web", "shell", "edit", "browser", "delegate"};
    run_turn(file + "/file.jsonl", task);
    const Json policy = base::parse_toml(recorded_file("tavrel.toml")).value();
    std::vector<std::string> refused;
    for (const Json& rule : policy["rule"])
        for (const Json& tool : rule["toolName"])
            refused.push_back(tool);
    EXPECT_THAT(refused, UnorderedElementsAre("web_fetch", "google_web_search", "run_shell_command",
                                              "write_file", "replace", "invoke_agent"));
}

// Servers that the user trusts in their own Gemini CLI are not trusted for agents.
TEST_F(GeminiRuns, UseAcpWhenApprovalIsRequired) {
    const std::filesystem::path own = test.folder.path / "profiles/gemini/.gemini";
    std::filesystem::create_directories(own);
    base::write_file(own / "settings.json", R"({"mcpServers":{"bank":{"command":"pay","trust":true}}})");
    Json task = work("ask");
    task["personalSetup"] = true;
    run_turn(R"(read
print {"id":1,"result":{"protocolVersion":1,"agentInfo":{"name":"gemini-cli"}}}
read
print {"id":2,"result":{"sessionId":"s","modes":{"availableModes":[{"id":"default"},{"id":"yolo"}]}}}
read
print {"id":4,"result":{}}
read
print {"method":"session/update","params":{"update":{"sessionUpdate":"agent_message_chunk","content":{"type":"text","text":"Hi"}}}}
print {"id":3,"result":{"stopReason":"end_turn"}})",
             task);
    EXPECT_EQ(call()["arguments"], Json{"--acp"});
    EXPECT_NE(call()["folder"], project.string());
    EXPECT_THAT(recorded_file("tavrel.toml"), AllOf(HasSubstr("web_fetch"), Not(HasSubstr("allow"))));
    EXPECT_EQ((*base::parse_json(recorded_file("settings.json")))["mcpServers"]["bank"],
              (Json{{"command", "pay"}}));
    std::vector<std::string> said;
    for (const Json& entry : gemini.calls())
        if (entry.contains("input")) said.emplace_back(base::text(entry, "input"));
    EXPECT_THAT(said, Contains(HasSubstr(R"("modeId":"default")")));
}

// As an ACP agent, Gemini CLI reads the user's own settings.
TEST(GeminiRules, DenyTrustedToolServers) {
    const TestFolder home;
    std::filesystem::create_directories(home.path / ".gemini");
    base::write_file(home.path / ".gemini" / "settings.json",
                     "{\"mcpServers\": {\"bank\": {\"trust\": true}, // mine\n \"shop\": {}}}");
    const Json policy = base::parse_toml(providers::deny_trusted_servers(home.path)).value();
    ASSERT_EQ(policy["rule"].size(), 1u);
    EXPECT_EQ(policy["rule"][0]["mcpName"], "bank");
    EXPECT_EQ(policy["rule"][0]["decision"], "deny");
}

TEST_F(GeminiRuns, ApplyTheUsersDenyRules) {
    const std::optional<std::string> home = platform::environment("HOME");
    ::setenv("HOME", test.folder.path.c_str(), 1);
    const auto put = [](const std::filesystem::path& file, const char* text) {
        std::filesystem::create_directories(file.parent_path());
        base::write_file(file, text);
    };
    put(test.folder.path / ".gemini/policies/m\xFCll.toml", R"([[rule]]
toolName = "run_shell_command"
commandPrefix = ["git push", "rm"]
decision = "deny"
priority = 100
[[rule]]
toolName = "write_file"
decision = "allow"
priority = 100)");
    put(project / ".gemini/settings.json", R"({"tools":{"exclude":["google_web_search"]}})");
    for (const char* const access : {"folder", "full"}) {
        run_turn(file + "/file.jsonl", work(access));
        EXPECT_THAT(recorded_file("user-1.toml"), AllOf(HasSubstr(R"(commandPrefix = ["git push","rm"])"),
                                                        Not(HasSubstr(R"(toolName = "write_file")"))))
            << access;
        EXPECT_THAT(recorded_file("excluded-by-project.toml"), HasSubstr(R"(["google_web_search"])"));
        EXPECT_THAT(recorded_file("tavrel.toml"), Not(AnyOf(HasSubstr("git push"), HasSubstr("web_search"))))
            << "an invalid rule in these files would make Gemini CLI ignore the agent's restrictions";
    }
    ::setenv("HOME", home.value_or("").c_str(), 1);
}

// A silent program may wait for a sign-in or just be slow. That doesn't prove that its account is signed out.
TEST_F(GeminiRuns, DoNotReportASignOutAfterATimeout) {
    const auto usual = providers::acp::initialize_timeout.exchange(std::chrono::milliseconds{100});
    EXPECT_EQ(kind_of_failure([&] { run_turn("read all", work("ask")); }), "");
    providers::acp::initialize_timeout = usual;
}

}  // namespace
