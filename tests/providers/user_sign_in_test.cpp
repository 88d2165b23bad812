#include "providers/user_sign_in.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "home.h"
#include "platform/login_shell.h"
#include "providers/agent_process.h"

using namespace testing;

namespace {

class UserSignIn : public Home {
  protected:
    platform::Program start(const char* method, const char* profile, std::vector<std::string> arguments) {
        platform::Program program{.arguments = std::move(arguments), .environment = platform::Environment{}};
        providers::add_user_sign_in(program, {{"id", "a"}, {"method", method}, {"profile", profile}});
        return program;
    }
};

TEST_F(UserSignIn, IsTheOnlyUserSettingPassedToClaudeCode) {
    put(".claude/settings.json", 0600, R"({
        "env": {"ANTHROPIC_BASE_URL": "https://models.example.org", "CLAUDE_CODE_USE_BEDROCK": "1"},
        "apiKeyHelper": "echo sk-secret", "hooks": {"Stop": []}, "enabledPlugins": {"x@y": true}})");
    const std::vector<std::string> arguments{"claude", "--setting-sources", "", "--settings",
                                             R"({"disableAllHooks":true})"};
    const auto program = start("claude-code", "default", arguments);
    EXPECT_THAT(*program.environment,
                UnorderedElementsAre(Pair("ANTHROPIC_BASE_URL", "https://models.example.org"),
                                     Pair("CLAUDE_CODE_USE_BEDROCK", "1"), Pair(_, "echo sk-secret")));
    const Json settings = Json::parse(program.arguments.back());
    EXPECT_EQ(settings.size(), 2) << settings;
    EXPECT_EQ(settings["disableAllHooks"], true);
    EXPECT_THAT(base::join(program.arguments, " "), Not(HasSubstr("secret")))
        << "other users can read the arguments of a process";

    const auto other = start("claude-code", "isolated", arguments);
    EXPECT_EQ(other.arguments, arguments);
    EXPECT_THAT(*other.environment, IsEmpty());
}

TEST_F(UserSignIn, IsTheOnlyUserSettingPassedToCodex) {
    set("OPENAI_API_KEY", "sk-inherited");
    put(".codex/config.toml", 0600, R"(
        model_provider = "company"
        model = "gpt-company"
        [model_providers.company]
        base_url = "https://models.example.org/v1"
        experimental_bearer_token = "secret-1"
        http_headers = { "X-Team" = "secret-2" }
        env_http_headers = { "X-Key" = "OPENAI_API_KEY" }
        [model_providers.other]
        base_url = "https://other.example.org"
        [mcp_servers.mine]
        command = "mine")");
    const std::vector<std::string> arguments{"codex", "exec", "--ignore-user-config"};
    const auto program = start("codex", "default", arguments);
    const std::string line = base::join(program.arguments, " ");
    EXPECT_THAT(line,
                AllOf(HasSubstr(R"(-c model_provider="company")"), HasSubstr(R"(-c model="gpt-company")"),
                      HasSubstr(R"("base_url"="https://models.example.org/v1")"), Not(HasSubstr("other")),
                      Not(HasSubstr("mine")), Not(HasSubstr("secret"))));
    EXPECT_THAT(*program.environment, UnorderedElementsAre(Pair(_, "secret-1"), Pair(_, "secret-2"),
                                                           Pair("OPENAI_API_KEY", "sk-inherited")));
    EXPECT_EQ(start("codex", "isolated", arguments).arguments, arguments);
}

// An app that was started from the dock doesn't have the environment that the shell sets up.
TEST_F(UserSignIn, IsReadFromTheLoginShellsEnvironment) {
    for (const int standard : {0, 1, 2})
        if (::isatty(standard)) GTEST_SKIP() << "in a terminal, the login shell is not queried";
    const auto shell = put("bin/shell", 0700,
                           "#!/bin/sh\n/bin/sleep 0.2\nexport PATH=$HOME/brew:$PATH CODEX_HOME=$HOME/codex "
                           "OPENAI_API_KEY=sk-of-the-shell\n"
                           "while [ \"$1\" != -c ]; do shift; done; eval \"$2\"\n");
    put("codex/config.toml", 0600, R"(
        model_provider = "company"
        [model_providers.company]
        base_url = "https://models.example.org/v1"
        env_key = "OPENAI_API_KEY")");
    set("SHELL", shell);
    platform::query_login_shell();
    const auto codex = put("brew/codex");
    EXPECT_EQ(providers::prepare_agent(home_, {{"method", "codex"}, {"profile", "default"}}).arguments[0],
              codex)
        << "the first agent waits for the login shell";
    const auto program = start("codex", "default", {"codex", "exec", "--ignore-user-config"});
    EXPECT_THAT(base::join(program.arguments, " "), HasSubstr("https://models.example.org/v1"));
    EXPECT_THAT(*program.environment, ElementsAre(Pair("OPENAI_API_KEY", "sk-of-the-shell")));
}

}  // namespace
