#include <fstream>
#include <future>
#include <gmock/gmock.h>

#include "base/failure.h"
#include "providers/acp/acp.h"
#include "providers/acp/session_cleanup.h"
#include "providers/turn.h"
#include "runs/test_profile.h"
#include "standins/agent.h"
#include "store/failure_of.h"
#include "store/records.h"
#include "tools/approvals.h"
#include "wait_until.h"

using namespace testing;
using store::Table;

namespace {

// An account with a stand-in for an agent program that speaks ACP as the script says.
class AcpRuns : public Test {
  protected:
    AcpRuns() { store::save_record(*test.lock(), Table::accounts, account); }

    static std::string say(const Json& update) {
        return "print " +
               base::serialize_json({{"method", "session/update"}, {"params", {{"update", update}}}}) + "\n";
    }
    static std::string text(const char* words) {
        return say(
            {{"sessionUpdate", "agent_message_chunk"}, {"content", {{"type", "text"}, {"text", words}}}});
    }
    static std::string result(int id, const Json& result) {
        return "print " + base::serialize_json({{"id", id}, {"result", result}}) + "\n";
    }
    const std::string opening =
        "read\n" + result(1, {{"protocolVersion", 1}}) + "read\n" +
        result(2, {{"sessionId", "s"}, {"models", {{"availableModels", {{{"modelId", "m"}}}}}}}) + "read\n";
    const std::string question =
        R"(print {"id":"q","method":"session/request_permission","params":{"toolCall":{"toolCallId":"1","kind":)"
        R"("execute","rawInput":{"command":"make"}},"options":[{"optionId":"yes","kind":"allow_once"}]}})"
        "\n";

    providers::Turn run_turn(const Json& changes = Json::object()) {
        Json task{{"id", "t"},
                  {"accountId", "a"},
                  {"status", "running"},
                  {"logs", Json::array()},
                  {"requestMessages", {{{"role", "user"}, {"content", "Say hello"}}}}};
        task.update(changes);
        providers::Run run{test.profile, task, test.active.begin("run:t")};
        const auto note = [&] { done = run.task(); };
        try {
            providers::Turn turn = providers::run_turn(run);
            note();
            return turn;
        } catch (const Failure&) {
            note();
            throw;
        }
    }
    std::vector<Json> inputs() const {
        std::vector<Json> all;
        for (const Json& call : agent.calls())
            if (call.contains("input")) all.push_back(*base::parse_json(base::text(call, "input")));
        return all;
    }
    Json work() const {
        return {{"executionMode", "work"},
                {"access", "ask"},
                {"workingFolderCanonical", test.folder.path / "work"}};
    }

    TestProfile test;
    AgentStandIn agent{test.folder.path / "bin", "agent"};
    const Json account{{"id", "a"},
                       {"method", "acp"},
                       {"provider", "acp"},
                       {"profile", "default"},
                       {"command", agent.program().string()},
                       {"args", {"--acp"}}};
    Json done;
};

TEST_F(AcpRuns, ReturnAnswerUsageAndPlan) {
    agent.set_script(
        opening +
        say({{"sessionUpdate", "plan"}, {"entries", {{{"content", "Greet"}, {"status", "completed"}}}}}) +
        say({{"sessionUpdate", "tool_call"}, {"toolCallId", "c"}, {"title", "Look"}, {"status", "failed"}}) +
        text("[MODE_UPDATE] plan") + text("Hel") + text("lo") +
        result(3, {{"stopReason", "end_turn"}, {"usage", {{"inputTokens", 5}, {"totalTokens", 9}}}}));
    const providers::Turn turn = run_turn();
    EXPECT_EQ(turn.answer, "Hello");
    EXPECT_EQ(turn.usage["totalTokens"], 9);
    EXPECT_EQ(turn.usage["source"], "Agent over ACP");
    EXPECT_EQ(done["activity"][0]["failed"], true);
    EXPECT_EQ(done["plan"], Json::parse(R"([{"text":"Greet","status":"completed"}])"));
    EXPECT_THAT(inputs().back()["params"]["prompt"][0]["text"].get<std::string>(), HasSubstr("Say hello"));
    const Json call = agent.calls().front();
    EXPECT_EQ(call["arguments"], Json{"--acp"});
    EXPECT_EQ(call["environment"]["OPENCODE_DISABLE_PROJECT_CONFIG"], "1");
    const Json codex = base::parse_json(base::text(call["environment"], "CODEX_CONFIG")).value();
    const Json& reach = codex["permissions"][std::string{base::text(codex, "default_permissions")}];
    EXPECT_EQ(reach["filesystem"][":root"], "deny");
    EXPECT_EQ(codex["features"], Json::parse(R"({"hooks":false,"shell_tool":false})"));
}

// Neither the permissions in the user's own Claude Code settings nor those in the project apply.
TEST_F(AcpRuns, IgnorePermissionsInTheSettingsOfClaudeCode) {
    const TestFolder own;
    ::setenv("CLAUDE_CONFIG_DIR", own.path.c_str(), 1);
    base::write_file(own.path / "settings.json",
                     R"-({"permissions":{"allow":["Bash(git push:*)"],"deny":["Read(./.env)"]}})-");
    std::filesystem::create_directories(test.folder.path / "work");
    agent.set_script("read\n" + result(1, {{"protocolVersion", 1}, {"agentInfo", {{"name", "claude"}}}}) +
                     "read\n");
    const auto options = [&](const char* access) {
        Json task = work();
        task["access"] = access;
        failure_of([&] { run_turn(task); });
        return inputs().back()["params"]["_meta"]["claudeCode"]["options"];
    };
    const Json forbidden{"Read(./.env)"};
    EXPECT_EQ(options("full"), (Json{{"disallowedTools", forbidden}}));
    const Json asks = options("ask");
    EXPECT_EQ(asks["disallowedTools"], forbidden);
    EXPECT_EQ(asks["settingSources"], Json{"user"});
    EXPECT_EQ(asks["strictMcpConfig"], true);
    EXPECT_EQ(asks["settings"]["permissions"]["ask"], Json{"Bash(git push:*)"});
    EXPECT_EQ(asks["settings"]["sandbox"]["autoAllowBashIfSandboxed"], false);
    const Json stays = options("folder");
    EXPECT_THAT(stays["tools"], AllOf(Contains("Edit"), Not(Contains("Bash"))));
    EXPECT_THAT(stays["settings"]["permissions"]["ask"], IsSupersetOf({"Read", "Edit", "Write"}));
    ::unsetenv("CLAUDE_CONFIG_DIR");
}

// Gemini CLI searches the web without asking, so only its policies can prevent that.
TEST_F(AcpRuns, RestrictGeminiByPoliciesIfToolsAreSwitchedOff) {
    AgentStandIn gemini{test.folder.path / "bin", "gemini"};
    Json own = account;
    own["command"] = gemini.program().string();
    store::save_record(*test.lock(), Table::accounts, own);
    gemini.set_script("exit 1");
    std::filesystem::create_directories(test.folder.path / "work");
    Json task = work();
    task["access"] = "full";
    for (const Json& off : {Json::array(), Json{"web"}}) {
        task["toolsOff"] = off;
        failure_of([&] { run_turn(task); });
        EXPECT_EQ(base::texts(gemini.calls().back(), "arguments").size(), off.empty() ? 1 : 3) << off;
    }
}

TEST_F(AcpRuns, ContinueWhileWaitingForApproval) {
    std::filesystem::create_directories(test.folder.path / "work");
    agent.set_script(opening + question + text("I wait. ") + "read\n" + text("Done") +
                     result(3, Json::object()));
    auto decision = std::async(std::launch::async, [&] {
        Json waiting;
        wait_until(
            [&] {
                const auto all = tools::waiting_requests(test.profile.folder, "t");
                if (!all.empty()) waiting = all.front();
                return !all.empty();
            },
            "the question");
        tools::answer_request(*test.workspace, test.profile.folder, "t", base::text(waiting, "id"),
                              {.allow = true});
        return waiting;
    });
    EXPECT_EQ(run_turn(work()).answer, "I wait. Done");
    const Json waiting = decision.get();
    EXPECT_EQ(waiting["tool"], "execute");
    EXPECT_THAT(waiting["input"].get<std::string>(), HasSubstr("make"));
    EXPECT_EQ(inputs().back()["result"]["outcome"]["optionId"], "yes");
}

TEST_F(AcpRuns, CanBeStoppedWhileWaitingForApproval) {
    std::filesystem::create_directories(test.folder.path / "work");
    agent.set_script(opening + question + "read\nread\n" + result(3, {{"stopReason", "cancelled"}}));
    auto stop = std::async(std::launch::async, [&] {
        wait_until([&] { return !tools::waiting_requests(test.profile.folder, "t").empty(); },
                   "the question");
        test.active.stop("run:t", "user");
    });
    EXPECT_EQ(failure_of([&] { run_turn(work()); }), "Run cancelled");
    const std::vector<Json> said = inputs();
    EXPECT_THAT(
        said,
        Contains(Json::parse(R"({"jsonrpc":"2.0","method":"session/cancel","params":{"sessionId":"s"}})")));
    EXPECT_EQ(said.back()["result"]["outcome"]["outcome"], "cancelled");
}

TEST_F(AcpRuns, FailAfterTooManyPermissionRequests) {
    std::filesystem::create_directories(test.folder.path / "work");
    std::string questions;
    for (int i = 0; i <= 100; ++i)
        questions += question;
    agent.set_script(opening + questions + "read all\n");
    EXPECT_EQ(failure_of([&] { run_turn(work()); }), "The agent sent too much at once");
    EXPECT_THAT(tools::waiting_requests(test.profile.folder, "t"), IsEmpty());
}

TEST_F(AcpRuns, WaitForBackgroundCommands) {
    const std::filesystem::path output = test.folder.path / "task.output";
    std::optional<std::ofstream> command{output};
    const Json started = {{"toolResponse", {{"backgroundOutputPath", output.string()}}}};
    agent.set_script(opening +
                     say({{"sessionUpdate", "tool_call_update"},
                          {"toolCallId", "1"},
                          {"title", "make all"},
                          {"_meta", {{"claudeCode", started}}}}) +
                     text("It builds.") + result(3, {{"stopReason", "end_turn"}}) + "wait built\n" +
                     text("Built.") +
                     say({{"sessionUpdate", "usage_update"},
                          {"_meta", {{"_claude/origin", {{"kind", "task-notification"}}}}}}) +
                     "read\n");
    auto build = std::async(std::launch::async, [&] {
        wait_until(
            [&] {
                return base::serialize_json(test.events()).find(R"("background","text":"make all")") !=
                       std::string::npos;
            },
            "the background step");
        command.reset();
        base::write_file(test.folder.path / "bin" / "built", "");
    });
    EXPECT_EQ(run_turn().answer, "It builds.\n\nBuilt.");
}

TEST_F(AcpRuns, DeleteTheSessionFromTheProgramsHome) {
    const std::string session = "7f58796d-b94a-4160-a2fb-f96f97f87e26";
    const std::filesystem::path home = test.folder.path / "qwen", chats = home / "projects" / "x" / "chats";
    const auto keep = [&] {
        std::filesystem::create_directories(chats);
        base::write_file(chats / (session + ".jsonl"), "said");
        base::write_file(chats / "of-the-person.jsonl", "said");
        store::Connection db{home / "state.db", store::Connection::read_write};
        db.run("CREATE TABLE IF NOT EXISTS said(session_id TEXT)");
        db.run("INSERT INTO said VALUES(?1),('of-the-person')", session);
        // Data that the program has deleted stays in the file until SQLite rewrites it.
        db.run("CREATE TABLE IF NOT EXISTS drafts(text TEXT)");
        db.run("INSERT INTO drafts VALUES('the words of the talk')");
        db.run("DROP TABLE drafts");
    };
    const auto check_remaining_files = [&] {
        EXPECT_THAT(base::entries_of(chats), ElementsAre(chats / "of-the-person.jsonl"));
        store::Connection db{home / "state.db", store::Connection::read_only};
        EXPECT_FALSE(db.query("SELECT 1 FROM said WHERE session_id=?1", session).next());
        EXPECT_TRUE(db.query("SELECT 1 FROM said").next());
        EXPECT_THAT(base::read_file(home / "state.db", 1 << 20), Not(HasSubstr("the words of the talk")));
        EXPECT_THAT(base::entries_of(test.folder.path / "open-talks"), IsEmpty());
    };
    keep();
    ::setenv("QWEN_HOME", home.c_str(), 1);
    agent.set_script("read\n" + result(1, {{"protocolVersion", 1}, {"agentInfo", {{"name", "qwen-code"}}}}) +
                     "read\n" + result(2, {{"sessionId", session}}) + "read\n" + text("Hello") +
                     result(3, {{"stopReason", "end_turn"}}));
    run_turn();
    ::unsetenv("QWEN_HOME");
    check_remaining_files();

    // Another program has locked the file, so the next start tries again.
    keep();
    {
        store::Connection other{home / "state.db", store::Connection::read_write};
        other.run("BEGIN IMMEDIATE");
        base::write_file(test.folder.path / "open-talks" / session, home.string());
        providers::acp::clean_up_interrupted_sessions(test.folder.path)({});
        EXPECT_THAT(base::entries_of(test.folder.path / "open-talks"), SizeIs(1));
    }
    providers::acp::clean_up_interrupted_sessions(test.folder.path)({});
    check_remaining_files();

    // State after an interrupted run.
    keep();
    base::write_file(test.folder.path / "open-talks" / session, home.string());
    providers::acp::clean_up_interrupted_sessions(test.folder.path)({});
    check_remaining_files();
}

TEST_F(AcpRuns, ReportTheReasonOfAFailure) {
    agent.set_script("error TypeError: no such thing\nerror }\nerror Node.js v18");
    EXPECT_EQ(failure_of([&] { run_turn(); }),
              "The agent program ended before it answered (TypeError: no such thing)");
    const auto refused = [&](const char* error) {
        agent.set_script(opening + text("Half") + R"(print {"id":3,"error":)" + error + "}");
        return failure_of([&] { run_turn(); });
    };
    EXPECT_THAT(refused(R"({"code":-32000,"message":"Authentication required"})"),
                HasSubstr("needs a sign-in first"));
    agent.set_script(
        opening +
        R"(print {"id":3,"error":{"code":-32603,"message":"auth","data":{"errorKind":"rate_limit"}}})");
    EXPECT_EQ(kind_of_failure([&] { run_turn(); }), providers::limit_reached);
    agent.set_script(
        opening +
        R"(print {"id":3,"error":{"code":-32603,"message":"Internal error: You exceeded your current quota, please check your plan"}})");
    EXPECT_EQ(kind_of_failure([&] { run_turn(); }), providers::limit_reached);
    // Codex ends a request in this way if its service has refused it.
    const std::string broken = say({{"sessionUpdate", "session_info_update"},
                                    {"_meta", {{"codex", {{"threadStatus", {{"type", "systemError"}}}}}}}});
    agent.set_script(opening + text("Half") + broken +
                     text("{\"type\":\"error\",\"error\":{\"message\":\"Too many images\"}}\n\n") +
                     result(3, {{"stopReason", "end_turn"}}));
    EXPECT_EQ(failure_of([&] { run_turn(); }), "The agent answered with an error: Too many images");
    EXPECT_EQ(base::text(done, "output", "Half"), "Half");
    agent.set_script(opening + broken + text("exceeded retry limit, last status: 429 Too Many Requests") +
                     result(3, {{"stopReason", "end_turn"}}));
    EXPECT_EQ(kind_of_failure([&] { run_turn(); }), providers::limit_reached);
    agent.set_script(opening + text(" ") + result(3, {{"stopReason", "end_turn"}}));
    EXPECT_EQ(failure_of([&] { run_turn(); }), "The agent finished without an answer");
    agent.set_script(opening + text("exceeded retry limit, last status: 429") + result(3, Json::object()));
    EXPECT_EQ(kind_of_failure([&] { run_turn(); }), providers::limit_reached);
}

TEST_F(AcpRuns, ReportModelsOrProblemsInTheAccountCheck) {
    agent.set_script(
        "read\nprint a warning\n" + result(1, {{"protocolVersion", 1}, {"agentInfo", {{"title", "Mine"}}}}) +
        "read\n" +
        result(2, {{"sessionId", "s"}, {"models", {{"availableModels", {{{"modelId", "m-low"}}}}}}}));
    const Json found = providers::discover_acp(test.profile, account);
    EXPECT_EQ(found["status"], "connected");
    EXPECT_EQ(found["diagnostics"], "Connected to Mine over ACP.");
    EXPECT_EQ(found["models"], Json{"m"});
    const auto problem = [&](const char* member, const Json& value) {
        Json other = account;
        other[member] = value;
        return failure_of([&] { providers::discover_acp(test.profile, other); });
    };
    EXPECT_THAT(problem("acpAgent", "qwen"),
                AllOf(HasSubstr("qwen is not installed"), HasSubstr("npm install")));
    EXPECT_EQ(problem("command", "a\nb"), "Enter the program that starts the agent");
    EXPECT_THAT(problem("homeAccount", "gone"), HasSubstr("no longer exists"));
    agent.set_script("read\n" + result(1, {{"protocolVersion", 2}}));
    EXPECT_THAT(problem("alias", "x"), HasSubstr("another version of ACP"));
}

}  // namespace
