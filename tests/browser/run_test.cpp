#include <gmock/gmock.h>

#include "base/text.h"
#include "browser/run_tools.h"
#include "providers/turn.h"
#include "runs/finish.h"
#include "runs/test_profile.h"
#include "standins/agent.h"
#include "store/records.h"

using namespace testing;

namespace {

constexpr const char* installed_tool = "tools/chrome-devtools-mcp-1.12.0/node_modules/chrome-devtools-mcp/";

// A computer with everything that the agent Ada needs to use her browser.
class BrowserRuns : public Test {
  protected:
    BrowserRuns() {
        browser::set_browsers(&browsers);
        const std::filesystem::path tool = test.folder.path / installed_tool;
        base::make_private_folder(tool / "build/src/bin");
        base::write_file(tool / "build/src/bin/chrome-devtools-mcp.js", "");
        base::write_file(tool / "package.json", R"({"name":"chrome-devtools-mcp","version":"1.12.0"})");
        add_program("chromium", "");
        add_program("node", "echo v22.0.0");
        ::setenv("PATH", (bin.string() + ":" + path).c_str(), 1);
        base::make_private_folder(test.folder.path / "work");
    }
    ~BrowserRuns() override {
        ::setenv("PATH", path.c_str(), 1);
        browser::set_browsers(nullptr);
    }
    void add_program(const char* name, const std::string& script) const {
        base::make_private_folder(bin);
        base::write_file(bin / name, "#!/bin/sh\n" + script, 0700);
    }

    Json run(const AgentStandIn& agent, const char* rights, const char* prompt) {
        const char* const method = &agent == &codex ? "codex" : "claude-code";
        const Json account{
            {"id", method}, {"method", method}, {"profile", "own"}, {"executable", agent.program()}};
        store::save_record(*test.lock(), store::Table::accounts, account);
        Json task{
            {"id", "task"},
            {"accountId", method},
            {"accountSnapshot", account},
            {"agentId", "ada"},
            {"conversationId", "chat"},
            {"status", "running"},
            {"logs", Json::array()},
            {"prompt", prompt},
            {"executionMode", "work"},
            {"access", rights},
            {"agentBrowser", true},
            {"workingFolderCanonical", (test.folder.path / "work").string()},
            {"requestMessages",
             {{{"role", "system"}, {"content", "You are Ada."}}, {{"role", "user"}, {"content", prompt}}}}};
        providers::Run run{test.profile, std::move(task), test.active.begin("run:task")};
        runs::finish(run, {.turn = providers::run_turn(run)});
        return run.task();
    }
    // Returns all recorded calls of the agent program, with their arguments and input.
    static std::string calls(const AgentStandIn& agent) {
        std::string all;
        for (const Json& call : agent.calls())
            all += call.dump() + "\n";
        return all;
    }

    const std::string path = std::getenv("PATH");
    TestProfile test;
    const std::filesystem::path bin = test.folder.path / "bin";
    AgentStandIn claude{test.folder.path / "agents", "claude"}, codex{test.folder.path / "agents", "codex"};
    const std::filesystem::path transcripts = platform::executable_path().parent_path() / "standins";
    browser::Browsers browsers{test.profile};
};

TEST_F(BrowserRuns, ContinueInANewRunAfterManySteps) {
    std::string steps = "read\n";
    for (int i = 0; i < 40; ++i)
        steps += R"(print {"type":"assistant","message":{"content":[{"type":"tool_use",)"
                 R"("name":"mcp__tavrel_browser__click","input":{}}]}})"
                 "\n";
    claude.set_script(steps + "sleep 60\n[--help]\nprint no options\n");
    const Json task =
        run(claude, "full", "Vyplň prosím formulář na té stránce a pak mi řekni, jak to dopadlo");
    EXPECT_EQ(task["browserStopped"], 35);
    EXPECT_THAT(base::text(task, "output"),
                AllOf(StartsWith("Tavrel běh zastavil po 35 krocích"), HasSubstr("\n- click\n- click"),
                      EndsWith("\n\n[[tavrel:continue]]")));
    EXPECT_TRUE(store::has_record(*test.lock(), store::Table::settings, "browser-used:chat"));
    EXPECT_THAT(test.events(), Contains(Json{{"agentId", "ada"}}).Times(1));
}

TEST_F(BrowserRuns, LeaveApprovalsToCodex) {
    codex.set_script("read all\nplay " + (transcripts / "codex/command.jsonl").string());
    run(codex, "ask", "Log in there");
    EXPECT_THAT(calls(codex),
                AllOf(HasSubstr("mcp_servers.tavrel_browser.disabled_tools=['new_page','get_css_styles',"
                                "'screencast_start','screencast_stop']"),
                      HasSubstr("mcp_servers.tavrel_browser.required=true"),
                      HasSubstr("tavrel_browser.tools.take_snapshot.approval_mode"),
                      Not(HasSubstr("tavrel_browser.default_tools_approval_mode"))));
}

TEST_F(BrowserRuns, RestrictFileWritesWithoutFullAccess) {
    codex.set_script("read all\nplay " + (transcripts / "codex/command.jsonl").string());
    run(codex, "full", "Log in there");
    EXPECT_THAT(calls(codex), Not(HasSubstr("--allow-fs-write")));
    run(codex, "ask", "Log in there");
    EXPECT_THAT(calls(codex), HasSubstr("--allow-fs-write="));
}

TEST_F(BrowserRuns, OmitTheToolIfTheTaskNeedsNoBrowser) {
    codex.set_script("read all\nplay " + (transcripts / "codex/command.jsonl").string());
    run(codex, "ask", "Sum this up");
    EXPECT_THAT(calls(codex),
                AllOf(HasSubstr("[[tavrel:browser]] on the last line"), Not(HasSubstr("--browserUrl"))));
}

TEST_F(BrowserRuns, ExplainWhyThereIsNoBrowser) {
    std::filesystem::remove(bin / "chromium");
    ::setenv("PATH", bin.c_str(), 1);
    for (const char* const name : {"git", "python3"})
        add_program(name, "exec " + platform::find_program(name, path)->string() + " \"$@\"");
    claude.set_script("read\nplay " + (transcripts / "claude/answer.jsonl").string());
    const Json task = run(claude, "full", "Log in there");
    EXPECT_EQ(task["agentBrowser"], false);
    EXPECT_THAT(calls(claude), HasSubstr("because the free browser Chromium is not installed"));
}

TEST_F(BrowserRuns, ContinueWithoutABrowserAfterAnyError) {
    ::setenv("TMPDIR", "/nowhere", 1);
    claude.set_script("read\nplay " + (transcripts / "claude/answer.jsonl").string());
    const Json task = run(claude, "full", "Log in there");
    ::unsetenv("TMPDIR");
    EXPECT_EQ(task["status"], "completed");
    EXPECT_EQ(task["agentBrowser"], false);
}

}  // namespace
