#include <fstream>
#include <gtest/gtest.h>
#include <iterator>

#include "app/headless.h"
#include "net/hosts.h"
#include "standins/agent.h"
#include "standins/redirects.h"
#include "standins/service.h"
#include "store/test_workspace.h"

namespace {

std::string content_of(const std::filesystem::path& file) {
    std::ifstream bytes{file, std::ios::binary};
    return {std::istreambuf_iterator{bytes}, {}};
}

}  // namespace

TEST(AccountFlow, ConnectsWithAnApiKeyWithoutExposingIt) {
    constexpr const char* secret = "sk-very-secret-0123456789";
    standins::Service service;
    service.on("/v1beta/openai/models", Json::parse(R"({"data": [{"id": "models/gemini-large"}]})"));
    standins::redirect(net::service_origin("gemini"), service.address());

    HeadlessApp program;
    const Json id = program.call("import_account", {{"provider", "gemini"}});
    EXPECT_EQ(program.call("check_account", {{"id", id}})["diagnostics"], "Enter the API key");
    program.call("save_api_key", {{"id", id}, {"key", secret}});
    const Json account = program.call("check_account", {{"id", id}});
    EXPECT_EQ(account["status"], "connected");
    EXPECT_EQ(account["models"], Json::array({"gemini-large"}));
    EXPECT_EQ(service.requests()[0].header("authorization"), std::string{"Bearer "} + secret);
    EXPECT_EQ(program.error_from("check_account", {{"id", "nobody"}}), "Account not found");

    EXPECT_EQ(account.dump().find(secret), std::string::npos);
    program.finish();
    EXPECT_EQ(program.errors().find(secret), std::string::npos);
    for (const auto& file : std::filesystem::recursive_directory_iterator(program.home())) {
        if (!file.is_regular_file()) continue;
        EXPECT_EQ(content_of(file).find(secret), std::string::npos) << file.path();
    }
}

TEST(AccountFlow, ReadsTheSignedInUserFromAnInstalledProgram) {
    const TestFolder programs;
    AgentStandIn claude{programs.path, "claude"};
    claude.set_script(R"(print {"loggedIn": true, "email": "eva@example.org"})");
    HeadlessApp program{
        {.home = {}, .environment = {{"PATH", programs.path.string() + ":/usr/bin:/bin"}}, .arguments = {}}};
    const Json id = program.call("import_account", {{"provider", "anthropic"}});
    const Json account = program.call("check_account", {{"id", id}});
    EXPECT_EQ(account["status"], "connected");
    EXPECT_EQ(account["identityEmail"], "eva@example.org");
}

TEST(AccountFlow, DownloadsAReleaseIfClaudeCodeIsOutdated) {
    standins::Service service;
    standins::redirect(net::service_origin("claude-releases"), service.address());
    const TestFolder programs;
    AgentStandIn claude{programs.path, "claude"};
    claude.set_script("print 2.1.99 (Claude Code)");
    HeadlessApp program{
        {.home = {}, .environment = {{"PATH", programs.path.string() + ":/usr/bin:/bin"}}, .arguments = {}}};
    const Json account{{"id", "a"}, {"alias", "A"}, {"method", "claude-code"}, {"provider", "anthropic"}};
    program.call("workspace_call",
                 {{"action", "save"}, {"payload", {{"kind", "accounts"}, {"value", account}}}});
    EXPECT_EQ(program.call("refresh_account_metadata", {{"id", "a"}})["program"], "coming");
    EXPECT_EQ(program.wait_for_event("quarn:task-progress")["status"], "accounts-updated");
    EXPECT_EQ(program.call("refresh_account_metadata", {{"id", "a"}})["error"],
              "The official Claude renewal download was unavailable");
    EXPECT_TRUE(service.requests()[0].path.starts_with("/claude-code-releases/2.1.318/linux-"));
}
