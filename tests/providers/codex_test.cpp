#include "providers/codex/codex.h"

#include <gmock/gmock.h>

#include "attachments/store.h"
#include "platform/seal.h"
#include "providers/agent_session.h"
#include "providers/codex/setup.h"
#include "providers/turn.h"
#include "runs/test_profile.h"
#include "standins/agent.h"
#include "store/chats/conversations.h"
#include "store/failure_of.h"
#include "store/records.h"

using namespace testing;

namespace {

constexpr const char* session = "01a2cc32-ae50-7e40-a5ba-1c2bb81d7aa3";

// An account with a stand-in for Codex that replays recorded output.
class CodexRuns : public Test {
  protected:
    CodexRuns() {
        const auto db = test.lock();
        store::save_record(*db, store::Table::accounts,
                           {{"id", "codex"},
                            {"method", "codex"},
                            {"profile", "own"},
                            {"executable", codex.program().string()},
                            {"modelEfforts", {{"gpt", {"low", "high"}}}}});
        task["conversationId"] = store::create_conversation(*db, "codex", "", "");
    }
    providers::Turn run_turn(const Json& changes = Json::object()) {
        Json now = task;
        now.update(changes);
        now["id"] = "task-" + std::to_string(++turns);
        providers::Run run{test.profile, now, test.active.begin("run:" + std::string{now["id"]})};
        const providers::Turn turn = providers::run_turn(run);
        done = run.task();
        return turn;
    }
    std::vector<std::string> arguments() const {
        for (const Json& call : codex.calls() | std::views::reverse)
            if (call.contains("arguments")) return call["arguments"];
        return {};
    }
    Json work(const char* access) const {
        return {{"executionMode", "work"},
                {"access", access},
                {"workingFolderCanonical", folder.path.string()},
                {"model", "gpt"},
                {"effort", "xhigh"}};
    }

    TestProfile test;
    const TestFolder folder;
    AgentStandIn codex{test.folder.path / "bin", "codex"};
    const std::filesystem::path transcripts =
        platform::executable_path().parent_path() / "standins" / "codex";
    Json task{{"accountId", "codex"},
              {"status", "running"},
              {"logs", Json::array()},
              {"requestMessages",
               {{{"role", "system"}, {"content", "You are Ada"}},
                {{"role", "assistant"}, {"content", "Good morning"}},
                {{"role", "user"}, {"content", "Say hello"}}}}};
    Json done;
    int turns = 0;
};

TEST_F(CodexRuns, ReturnTheAnswerAndAResumableSession) {
    codex.set_script("read all\nplay " + (transcripts / "command.jsonl").string());
    const providers::Turn turn = run_turn();
    EXPECT_EQ(turn.answer, "Hello from the stand-in service. The third number is 3. ");
    EXPECT_EQ(turn.usage["totalTokens"], 114);
    EXPECT_THAT(done["activity"][0]["text"], "/bin/bash -lc 'echo made > made.txt'");
    EXPECT_EQ(done["cliSession"]["sessionId"], session);
    EXPECT_EQ(done["cliSession"]["codexTotals"]["input_tokens"], 100);
    EXPECT_THAT(arguments(), AllOf(Contains("read-only"), Contains("shell_tool"),
                                   Contains(R"(approval_policy="never")"), Not(Contains("--ephemeral"))));

    std::string input;
    for (const Json& call : codex.calls())
        if (call.contains("input")) input += call["input"].get<std::string>() + "\n";
    EXPECT_THAT(input, StartsWith("You are Ada"));
    EXPECT_THAT(input, EndsWith("\n\nEarlier in this chat (for reference):\nassistant: Good morning\n\n"
                                "The user's request now:\nSay hello\n"));
}

TEST_F(CodexRuns, GetOnlyToolsThatTheirRightsAllow) {
    codex.set_script("read all\nplay " + (transcripts / "command.jsonl").string());
    run_turn(work("folder"));
    EXPECT_THAT(arguments(),
                IsSupersetOf({R"(default_permissions="tavrel_folder")", R"(approval_policy="never")",
                              "shell_tool", "permissions.tavrel_folder.network.enabled=false",
                              R"(model_reasoning_effort="high")"}));
    const auto reads_files = Contains(HasSubstr("--work-folder-mcp"));
    EXPECT_THAT(arguments(), reads_files);
    run_turn(work("ask"));
    EXPECT_THAT(arguments(), AllOf(Contains(R"(approvals_reviewer="auto_review")"),
                                   Contains(HasSubstr(R"(/tavrel"="deny")")), Not(Contains("shell_tool")),
                                   Not(reads_files)));
    EXPECT_THAT(arguments(), Contains("--ignore-rules")) << "rules of Codex may allow commands";
    run_turn(work("full"));
    EXPECT_THAT(arguments(), AllOf(Contains("--dangerously-bypass-approvals-and-sandbox"),
                                   Contains("--ignore-user-config"), Not(Contains("--ignore-rules"))));
    run_turn({{"quick", true}});
    EXPECT_THAT(arguments(), Contains("--ephemeral"))
        << "quick runs are not continued, so their session is not stored";
}

TEST_F(CodexRuns, ShowTheirQuestionsAtTheEndOfTheAnswer) {
    const auto say = [](const char* phase, const char* text) {
        const Json item{{"type", "agent_message"}, {"text", text}, {"phase", phase}};
        return "print " + Json{{"type", "item.completed"}, {"item", item}}.dump() + "\n";
    };
    const std::string end = "Which color?\n- Red\n- Blue\n\nPlease choose.";
    for (const char* const last_phase : {"final_answer", "commentary"}) {
        codex.set_script("read all\n" + say("commentary", "I look.") +
                         say("final_answer", "Which color?\n- Red\n- Blue") + say("commentary", "I go on.") +
                         say(last_phase, "Please choose.") + R"(print {"type":"turn.completed","usage":{}})");
        EXPECT_EQ(run_turn().answer, "I look.\n\nI go on.\n\n" + end) << last_phase;
        EXPECT_EQ(done["finalOutput"], end) << "the chat collapses only the texts before it";
    }
    codex.set_script("read all\n" + say("commentary", "I look.\n") + say("final_answer", "    code\n") +
                     R"(print {"type":"turn.completed","usage":{}})");
    EXPECT_EQ(run_turn().answer, "I look.\n\n\n    code\n") << "unchanged without a question";
}

// Newer models ignore that the feature `multi_agent` is disabled.
TEST_F(CodexRuns, StartNoSubagentsUnlessTheyMayAskOthersForHelp) {
    codex.set_script("read all\nplay " + (transcripts / "command.jsonl").string());
    Json without_delegation = work("full");
    without_delegation["toolsOff"] = {"delegate"};
    const std::pair<Json, bool> cases[] = {
        {work("full"), true}, {without_delegation, false}, {work("folder"), false}, {Json::object(), false}};
    for (const auto& [changes, may_start] : cases) {
        run_turn(changes);
        const auto is_off = IsSupersetOf({"multi_agent", "multi_agent_v2", "agents.enabled=false"});
        EXPECT_EQ(Value(arguments(), is_off), !may_start) << changes;
    }
}

TEST_F(CodexRuns, RetryWithoutASettingThatOldVersionsReject) {
    codex.set_script("read all\nplay " + (transcripts / "command.jsonl").string() +
                     "\n[agents.enabled=false]\n"
                     "error Error loading config.toml: invalid type: boolean `false`, expected struct "
                     "AgentRoleToml\nexit 1\n");
    run_turn();
    EXPECT_THAT(arguments(), AllOf(Contains("multi_agent"), Not(Contains("agents.enabled=false"))));
}

// Codex's sandbox puts an empty `.git` into the project.
TEST_F(CodexRuns, FindTheRepositoryAboveTheProject) {
    namespace fs = std::filesystem;
    const fs::path root = fs::canonical(folder.path), project = root / root.filename();
    for (const char* const part : {"refs", "objects"})
        fs::create_directories(root / ".git" / part);
    base::write_file(root / ".git" / "HEAD", "ref: refs/heads/main\n");
    fs::create_directories(project);
    codex.set_script("read all\nplay " + (transcripts / "command.jsonl").string());
    Json inside = work("ask");
    inside.update({{"personalSetup", true}, {"workingFolderCanonical", project.string()}});
    run_turn(inside);
    const std::string setting = "project_root_markers=";
    std::vector<std::string> markers;
    for (const std::string& argument : arguments())
        if (argument.starts_with(setting))
            markers = base::parse_json(argument.substr(setting.size()))->get<std::vector<std::string>>();
    ASSERT_THAT(markers, SizeIs(1));
    base::write_file(project / ".git", "");
    EXPECT_TRUE(fs::exists(root / markers[0]));
    EXPECT_FALSE(fs::exists(project / markers[0]));
}

TEST(CodexDenyRules, AreExtractedFromTheUsersRules) {
    const std::string push = R"-(prefix_rule(pattern=["git", "push (all)"], decision="forbidden"))-"
                             "\nprefix_rule(pattern=['rm'], decision='forbidden')";
    EXPECT_EQ(providers::codex_deny_rules("prefix_rule(pattern=[\"ls\"], decision=\"allow\")\n" + push +
                                          "\n# prefix_rule(pattern=[\"ls\"], decision=\"forbidden\")"
                                          "\nprefix_rule(pattern=[\"rm"),
              push + "\n");
}

TEST_F(CodexRuns, CannotReadTheAppsKeyAndData) {
    const std::string chat{base::text(task, "conversationId")};
    const auto attached = attachments::conversation_folder(test.folder.path, chat);
    std::filesystem::create_directories(attached);
    base::write_file(attached / "list.txt", "2 tulips");
    codex.set_script("read all\nplay " + (transcripts / "command.jsonl").string());
    run_turn(work("ask"));
    const auto rule = [](const std::filesystem::path& path, const char* right) {
        return HasSubstr(base::serialize_json(path.string()) + "=\"" + right + "\"");
    };
    EXPECT_THAT(arguments(), Contains(AllOf(rule(platform::key_file().parent_path(), "deny"),
                                            rule(test.folder.path, "deny"), rule(attached, "write"),
                                            rule(attached / "list.txt", "read"))));
}

// Arguments are visible to every user of the computer.
TEST_F(CodexRuns, ReadTheUsersToolServersFromAPrivateFile) {
    base::write_file(folder.path / "config.toml",
                     "mcp_servers.shop.url = \"https://shop.example/?key=secret\"\n"
                     "mcp_servers.files = {command = \"files\", env = {TOKEN = \"secret\"}}\n");
    ::setenv("CODEX_HOME", folder.path.c_str(), 1);
    codex.set_script("read all\nnote $CODEX_HOME/tavrel-task-1.config.toml\nplay " +
                     (transcripts / "command.jsonl").string() + "\n[--help]\nprint <CONFIG_PROFILE_V2>\n");
    Json more = work("full");
    more["personalSetup"] = true;
    run_turn(more);
    ::unsetenv("CODEX_HOME");
    EXPECT_THAT(arguments(), AllOf(Contains("tavrel-task-1"), Each(Not(HasSubstr("secret")))));
    std::string noted;
    for (const Json& call : codex.calls())
        noted += base::text(call, "text");
    EXPECT_EQ(noted,
              "[mcp_servers]\n"
              "\"files\" = {\"command\"=\"files\",\"env\"={\"TOKEN\"=\"secret\"}}\n"
              "\"shop\" = {\"url\"=\"https://shop.example/?key=secret\"}\n");
    EXPECT_FALSE(std::filesystem::exists(test.folder.path / "profiles/codex/tavrel-task-1.config.toml"));
}

TEST(CodexTrust, IsReadFromTheUsersSettings) {
    const TestFolder home;
    base::write_file(
        home.path / "config.toml",
        "[projects.\"/a\"]\ntrust_level = \"trusted\"\n[projects.\"/b\"]\ntrust_level = \"untrusted\"\n");
    EXPECT_TRUE(providers::codex_trusts_any(home.path, {"/a", "/b"}));
    EXPECT_FALSE(providers::codex_trusts_any(home.path, {"/b", "/a/c"}));
}

TEST_F(CodexRuns, RetryWithoutToolServersThatFailToStart) {
    Json servers = Json::array();
    for (const char* const name : {"Shop", "Gone"})
        servers.push_back({{"name", name}, {"command", "serve"}, {"enabled", true}, {"agents", "all"}});
    store::save_record(*test.lock(), store::Table::settings, {{"id", "mcp-servers"}, {"servers", servers}});
    codex.set_script("read all\nplay " + (transcripts / "command.jsonl").string() +
                     "\n[mcp_servers.user_gone.required=true]\n"
                     "error required MCP servers failed to initialize: user_gone: No such file\nexit 1\n");
    run_turn(work("full"));
    EXPECT_THAT(arguments(), IsSupersetOf({"mcp_servers.user_shop.required=true",
                                           "mcp_servers.user_gone.required=false"}));
}

TEST_F(CodexRuns, RetryAfterASandboxRace) {
    codex.set_script(
        "read all\nerror Error: thread/start: fs sandbox helper failed: bwrap: Can't open source "
        "/home/ann/web/.vscode: No such file or directory\nexit 1\n");
    EXPECT_THAT([&] { run_turn(work("ask")); }, Throws<Failure>());
    EXPECT_EQ(
        std::ranges::count_if(codex.calls(), [](const Json& call) { return call.contains("arguments"); }), 4);
}

TEST_F(CodexRuns, RemoveLeftoverMountPointsOfTheSandbox) {
    namespace fs = std::filesystem;
    constexpr fs::perms closed{0444};
    fs::create_directories(folder.path / ".codex");
    fs::create_directories(folder.path / ".git" / "objects");
    base::write_file(folder.path / ".git" / "config", "[core]\nhooksPath = checks/own\n");
    fs::create_directories(folder.path / "checks");
    for (const char* const cover : {".claude", "opencode.json", "checks/own", "notes.txt"}) {
        base::write_file(folder.path / cover, "");
        fs::permissions(folder.path / cover, closed);
    }
    base::write_file(folder.path / ".mcp.json", "");  // created by the user and still empty
    codex.set_script("read all\nplay " + (transcripts / "command.jsonl").string());
    run_turn(work("ask"));
    for (const char* const cover : {".codex", ".claude", "opencode.json", "checks/own"})
        EXPECT_FALSE(fs::exists(folder.path / cover)) << cover;
    for (const char* const own : {".git", "notes.txt", ".mcp.json"})
        EXPECT_TRUE(fs::exists(folder.path / own)) << own;
}

TEST_F(CodexRuns, ReportTheErrorOfTheProgram) {
    codex.set_script("read all\nplay " + (transcripts / "refused-401.jsonl").string());
    EXPECT_EQ(
        failure_of([&] { run_turn(); }),
        "Official CLI exited with no exit code and did not confirm completion. CLI said: unexpected status "
        "401 Unauthorized: refused as asked, url: http://127.0.0.1:8099/v1/responses");
}

TEST(CodexEvents, ContainPlanAndChangedFiles) {
    const auto read = [](const Json& item) {
        return providers::read_codex_event({{"type", "item.completed"}, {"item", item}}, nullptr);
    };
    const auto step = [](const char* text, bool completed) {
        return Json{{"text", text}, {"completed", completed}};
    };
    const Json plan = read({{"type", "todo_list"},
                            {"items", {step("Dig", true), step("Plant", false), step("Water", false)}}})
                          .plan.value();
    EXPECT_EQ(plan[0]["status"], "completed");
    EXPECT_EQ(plan[1]["status"], "in_progress");
    EXPECT_EQ(plan[2]["status"], "pending");

    const Json changes(25, {{"path", "a.txt"}, {"kind", "add"}});
    const auto changed = read({{"type", "file_change"}, {"changes", changes}}).activity;
    ASSERT_EQ(changed.size(), 20u);
    EXPECT_EQ(changed[0]["text"], "add a.txt");
    const Json refused{{"type", "file_change"}, {"changes", changes}, {"status", "failed"}};
    EXPECT_THAT(read(refused).activity, IsEmpty());
    EXPECT_EQ(read({{"type", "web_search"}, {"query", "frost"}}).activity.at(0)["text"], "Search: frost");
}

TEST(CodexEvents, ReportRetries) {
    const char* const message = "Reconnecting... 2/5 (stream disconnected before completion)";
    const auto read = providers::read_codex_event({{"type", "error"}, {"message", message}}, nullptr);
    ASSERT_EQ(read.activity.size(), 1);
    EXPECT_EQ(read.activity[0]["number"], 2);
    EXPECT_EQ(read.activity[0]["text"],
              "The connection broke (stream disconnected before completion); trying again (2 of 5)");
    EXPECT_THAT(providers::read_codex_event({{"type", "error"}, {"message", "No"}}, nullptr).activity,
                testing::IsEmpty());
}

TEST(CodexEvents, CountOnlyTokensOfTheCurrentTurn) {
    providers::Session session;
    session.totals = {{"input_tokens", 5000}, {"output_tokens", 90}};
    Json event{{"type", "turn.completed"}, {"usage", {{"input_tokens", 7000}, {"output_tokens", 10}}}};
    providers::convert_codex_usage(event, session);
    EXPECT_EQ(event["usage"], (Json{{"input_tokens", 2000}, {"output_tokens", 0}}));
    EXPECT_EQ(session.totals, (Json{{"input_tokens", 7000}, {"output_tokens", 10}}));
}

}  // namespace
