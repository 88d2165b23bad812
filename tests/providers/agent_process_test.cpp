#include "providers/agent_process.h"

#include "base/failure.h"
#include "home.h"
#include "standins/agent.h"

using AgentProcess = Home;

TEST_F(AgentProcess, StartsWithTheAccountsHomeAndNoInheritedKeys) {
    AgentStandIn claude{home_ / "bin", "claude"};
    AgentStandIn codex{home_ / "bin", "codex"};
    const auto profile = home_ / "profile";
    set("ANTHROPIC_API_KEY", "sk-inherited");
    set("OPENAI_BASE_URL", "http://elsewhere");
    set("KEPT", "yes");

    const auto environment_of = [&](const AgentStandIn& program, const Json& account) {
        EXPECT_EQ(platform::run_program(providers::prepare_agent(profile, account)).status, 0);
        return program.calls().back()["environment"];
    };
    const Json own = environment_of(codex, {{"id", "a-1"}, {"method", "codex"}});
    EXPECT_EQ(own["CODEX_HOME"], (profile / "profiles/a-1").string());
    EXPECT_TRUE(std::filesystem::is_directory(profile / "profiles/a-1"));
    EXPECT_EQ(own["KEPT"], "yes");
    EXPECT_EQ(own["PYTHONDONTWRITEBYTECODE"], "1");
    for (const char* name : {"ANTHROPIC_API_KEY", "OPENAI_BASE_URL", "CLAUDE_CONFIG_DIR"}) {
        EXPECT_FALSE(own.contains(name)) << name;
    }
    const Json usual =
        environment_of(claude, {{"id", "a-2"}, {"method", "claude-code"}, {"profile", "default"}});
    EXPECT_FALSE(usual.contains("CLAUDE_CONFIG_DIR"));
    EXPECT_FALSE(std::filesystem::exists(profile / "profiles/a-2"));
}

TEST_F(AgentProcess, RejectsInvalidAccountIds) {
    const auto home = [&](const Json& account) -> std::string {
        try {
            return providers::agent_home("/profile", account).string();
        } catch (const Failure& failure) {
            return failure.what();
        }
    };
    EXPECT_EQ(home({{"id", "A_b-1"}}), "/profile/profiles/A_b-1");
    EXPECT_EQ(home({{"id", "x"}, {"profile", "Default"}}), "/profile/profiles/x");
    EXPECT_EQ(home({{"profile", "isolated"}}), "Missing account id");
    for (const char* id : {"", "a/b", "..", "a b"})
        EXPECT_EQ(home({{"id", id}}), "Invalid account id") << id;
    const Json usual{{"method", "codex"}, {"profile", "default"}};
    EXPECT_EQ(home(usual), (home_ / ".codex").string());
    set("CODEX_HOME", "/elsewhere");
    EXPECT_EQ(home(usual), "/elsewhere");
}
