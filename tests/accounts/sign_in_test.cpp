// Sign-in from the page through the real program. Stand-ins play the official agent programs.
#include <gtest/gtest.h>

#include "app/headless.h"
#include "standins/agent.h"
#include "store/test_workspace.h"
#include "wait_until.h"

namespace {

constexpr const char* busy = "This account is busy; wait for its current check or sign-in to finish";
const std::string code = "abcdefghij0123456789#state";

struct SignIn : testing::Test {
    SignIn() {
        for (const auto& [method, provider] :
             {std::pair{"claude-code", "anthropic"}, {"codex", "openai"}, {"gemini-cli", "google"}})
            app.call("workspace_call",
                     {{"action", "save"},
                      {"payload",
                       {{"kind", "accounts"},
                        {"value",
                         {{"id", method}, {"alias", "A"}, {"method", method}, {"provider", provider}}}}}});
    }
    Json call_sign_in(const char* action, const char* account = "claude-code", const Json& more = nullptr) {
        return app.call("login_action", {{"action", action}, {"id", account}, {"code", more}});
    }
    std::string refusal(const char* action, const char* account = "claude-code", const Json& more = nullptr) {
        return app.error_from("login_action", {{"action", action}, {"id", account}, {"code", more}});
    }
    Json wait_for(const char* status, const char* account = "claude-code") {
        Json now;
        wait_until(
            [&] {
                now = call_sign_in("status", account);
                return now["status"] == status;
            },
            status);
        return now;
    }

    TestFolder programs;
    AgentStandIn claude{programs.path, "claude"};
    AgentStandIn codex{programs.path, "codex"};
    HeadlessApp app{
        {.home = {}, .environment = {{"PATH", programs.path.string() + ":/usr/bin:/bin"}}, .arguments = {}}};
};

TEST_F(SignIn, OpensThePageAndPassesTheCodeToTheProgram) {
    claude.set_script(
        "print Opening your browser\nerror Visit: "
        "\x1b[4mhttps://claude.ai/oauth/authorize?code=true&state=42\x1b[0m\n"
        "piece Paste code here > \n"
        "read\nerror That is half of it\nread\nprint Signed in\n");
    EXPECT_EQ(refusal("status"), "No sign-in is running for this account");
    EXPECT_EQ(call_sign_in("start")["method"], "claude-code");
    constexpr const char* page = "https://claude.ai/oauth/authorize?code=true&state=42";
    EXPECT_EQ(wait_for("waiting")["url"], page);
    EXPECT_EQ(app.desktop_call("open")["target"], page);
    call_sign_in("open");
    EXPECT_EQ(app.desktop_call("open")["target"], page);
    EXPECT_EQ(app.error_from("login_account", {{"id", "claude-code"}}), busy);

    EXPECT_EQ(refusal("code", "claude-code", "123456").substr(0, 36), "This is an email verification code. ");
    for (const char* const wrong : {"", "abcdefghij012345678", page})
        EXPECT_EQ(refusal("code", "claude-code", wrong),
                  "Paste the final authorization code from the browser, not an email code or a web address.");
    call_sign_in("code", "claude-code", code.substr(0, 20));
    EXPECT_EQ(wait_for("waiting")["error"], "That is half of it");
    EXPECT_EQ(call_sign_in("code", "claude-code", " " + code + "\n")["status"], "checking");
    wait_for("done");
    const std::vector<Json> calls = claude.calls();
    EXPECT_EQ(calls[0]["arguments"], Json::array({"auth", "login"}));
    EXPECT_EQ(calls[2]["input"], code);
    EXPECT_EQ(refusal("code", "claude-code", code), "This sign-in is not waiting for an authorization code");
}

TEST_F(SignIn, ShowsTheCodeForThePage) {
    codex.set_script(
        "print Open https://auth.openai.com/codex/device\nprint and enter\npiece ABCD-1234\nsleep 0.1\nprint "
        "5\nread all\n");
    call_sign_in("start", "codex");
    Json now = wait_for("waiting", "codex");
    while (now["code"].is_null())
        now = call_sign_in("status", "codex");
    EXPECT_EQ(now["code"], "ABCD-12345");
    EXPECT_EQ(refusal("code", "codex", code), "This sign-in is not waiting for an authorization code");
}

TEST_F(SignIn, ReportsWhyItFailed) {
    claude.set_script("error Error: the service is away\nexit 1\n");
    call_sign_in("start");
    EXPECT_EQ(wait_for("failed")["error"], "Error: the service is away");
    EXPECT_EQ(refusal("open"), "The sign-in address is not ready yet");
    claude.set_script("exit 1\n");
    call_sign_in("start");
    EXPECT_EQ(wait_for("failed")["error"], "The sign-in did not finish.");
    EXPECT_EQ(refusal("start", "nobody"), "Account not found");
    EXPECT_EQ(refusal("begin"), "Unknown sign-in action");
}

TEST_F(SignIn, ReplacesTheObservationOfTheLastSignIn) {
    const auto refresh = [&] { return app.call("refresh_account_metadata", {{"id", "claude-code"}}); };
    const std::string version = "[--version]\nprint 2.1.318\n[auth status]\nprint ";
    claude.set_script(version + R"({"loggedIn": false})");
    EXPECT_EQ(refresh()["authStatus"], "expired");
    claude.set_script(version + R"({"loggedIn": true, "email": "eva@example.org"})" +
                      "\n[auth login]\nprint Signed in\n");
    call_sign_in("start");
    wait_for("done");
    const Json known = refresh();
    EXPECT_EQ(known["authStatus"], "reported");
    EXPECT_EQ(known["identityEmail"], "eva@example.org");
}

TEST_F(SignIn, WithAnotherIdentityConnectsASecondAccount) {
    Json second = app.call("check_account", {{"id", "codex"}});
    second.update({{"id", "second"}, {"alias", "B"}});
    app.call("workspace_call", {{"action", "save"}, {"payload", {{"kind", "accounts"}, {"value", second}}}});
    const std::string answers = base::read_file(
        platform::executable_path().parent_path() / "standins/codex/app-server.jsonl", 1 << 20);
    const auto sign_in_as = [&](const char* user) {
        base::write_file(programs.path / "answers", base::replace_all(answers, "ann@", user));
        codex.set_script("[app-server]\nplay answers\nread all\n");
        call_sign_in("start", "second");
        wait_for("done", "second");
        return app.call("check_account", {{"id", "second"}})["status"];
    };
    const auto refresh = [&](const char* id) {
        return app.call("refresh_account_metadata", {{"id", id}})["connectionStatus"];
    };
    EXPECT_EQ(sign_in_as("eva@"), "connected");
    EXPECT_EQ(refresh("codex"), "connected");
    EXPECT_EQ(refresh("second"), "not-configured");
    EXPECT_EQ(sign_in_as("ivo@"), "connected");
    EXPECT_EQ(refresh("second"), "connected");
}

TEST_F(SignIn, CanBeCanceled) {
    claude.set_script("spawn\nread all\n");
    call_sign_in("start");
    wait_until([&] { return claude.calls().size() >= 2; }, "the program's calls");
    EXPECT_EQ(call_sign_in("cancel")["status"], "cancelled");
    EXPECT_EQ(call_sign_in("cancel")["status"], "cancelled");
    EXPECT_EQ(refusal("status"), "No sign-in is running for this account");
    // The account stays busy until all processes of the sign-in have ended. A check waits for that.
    app.call("check_account", {{"id", "claude-code"}});
    EXPECT_FALSE(std::filesystem::exists("/proc/" + claude.calls()[1]["spawned"].dump()));
}

TEST_F(SignIn, CanBeRestartedImmediately) {
    claude.set_script("stubborn\nread all\nsleep 1000\n");
    call_sign_in("start");
    call_sign_in("start");  // waits until the first one has ended
    call_sign_in("cancel");
    EXPECT_EQ(call_sign_in("start")["status"], "starting");
    EXPECT_EQ(call_sign_in("status")["status"], "starting");
}

// Removing an account stops its sign-in and its check, and answers calls that wait for it.
TEST_F(SignIn, EndsWhenItsAccountIsRemoved) {
    const auto remove = [&](const char* account) {
        app.call("workspace_call",
                 {{"action", "deleteEntity"}, {"payload", {{"kind", "accounts"}, {"id", account}}}});
    };
    claude.set_script("read all\n");
    call_sign_in("start");
    const int waiting = app.send("check_account", {{"id", "claude-code"}});
    remove("claude-code");
    EXPECT_EQ(app.wait_for_answer(waiting)["error"], "Account not found");

    AgentStandIn gemini{programs.path, "gemini"};
    base::make_private_folder(app.folder() / "profiles/gemini-cli/.gemini");
    base::write_file(app.folder() / "profiles/gemini-cli/.gemini/oauth_creds.json", "{}");
    for (const auto& [account, program] : {std::pair{"codex", &codex}, {"gemini-cli", &gemini}}) {
        program->set_script("sleep 1000\n");
        const int checking = app.send("check_account", {{"id", account}});
        wait_until([&, program = program] { return !program->calls().empty(); }, "the check");
        remove(account);
        EXPECT_EQ(app.wait_for_answer(checking)["error"], "Account not found");
    }
}

TEST(SignInWindow, RunsTheProgramInATerminal) {
    const TestFolder programs;
    AgentStandIn claude{programs.path / "my $(programs)", "claude"};
    base::write_file(programs.path / "xterm", "#!/bin/sh\nshift\nexec \"$@\" < /dev/null\n", 0700);
    HeadlessApp app{{.home = {},
                     .environment = {{"PATH", programs.path.string()}, {"DISPLAY", ":none"}},
                     .arguments = {}}};
    const Json account = {{"id", "a"},
                          {"alias", "A"},
                          {"method", "claude-code"},
                          {"provider", "anthropic"},
                          {"executable", claude.program()}};
    app.call("workspace_call", {{"action", "save"}, {"payload", {{"kind", "accounts"}, {"value", account}}}});
    app.call("login_account", {{"id", "a"}});
    wait_until([&] { return claude.calls().size() >= 2; }, "the program's calls");
    EXPECT_EQ(claude.calls()[0]["arguments"], Json::array({"auth", "login"}));
    EXPECT_EQ(claude.calls()[1]["arguments"], Json::array({"auth", "status"}));
    app.call("check_account", {{"id", "a"}});  // waits until the window is closed
}

TEST(SignInWindow, StartsAntigravityWithoutApiKeys) {
    const TestFolder programs;
    AgentStandIn agy{programs.path, "agy"};
    base::write_file(programs.path / "xterm",
                     "#!/bin/sh\nshift\nexec \"$@\" < /dev/null > \"${0%xterm}shown\"\n", 0700);
    HeadlessApp app{{.home = {},
                     .environment = {{"PATH", programs.path.string() + ":/usr/bin:/bin"},
                                     {"DISPLAY", ":none"},
                                     {"GEMINI_API_KEY", "k"}},
                     .arguments = {}}};
    const Json account = {
        {"id", "a"}, {"alias", "A"}, {"method", "acp"}, {"provider", "acp"}, {"acpAgent", "antigravity"}};
    app.call("workspace_call", {{"action", "save"}, {"payload", {{"kind", "accounts"}, {"value", account}}}});
    app.call("login_account", {{"id", "a"}});
    wait_until([&] { return !agy.calls().empty(); }, "the program's calls");
    EXPECT_EQ(agy.calls()[0]["arguments"], Json::array({"acp", "--login"}));
    EXPECT_FALSE(agy.calls()[0]["environment"].contains("GEMINI_API_KEY"));
    EXPECT_EQ(base::read_file(programs.path / "shown", 1000).substr(0, 25), "Sign in with Google: open");
}

}  // namespace
