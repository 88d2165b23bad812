#include "base/failure.h"
#include "platform/folders.h"
#include "providers/agent_process.h"
#include "providers/agent_programs.h"
#include "providers/home.h"
#include "standins/agent.h"

namespace {

struct Metadata : Home {
    Json observe(const char* method) {
        const Json account{{"id", "a"}, {"method", method}, {"profile", "isolated"}};
        return providers::find_agent_program(method)->observe(home_, account, {});
    }
    std::string reason(const char* method) {
        try {
            return observe(method).dump();
        } catch (const Failure& failure) {
            return failure.what();
        }
    }
    AgentStandIn claude{home_ / "bin", "claude"};
    AgentStandIn codex{home_ / "bin", "codex"};
};

const std::string status = R"(
[auth status]
print {"loggedIn": true, "email": "ann@example.org", "orgId": "o", "subscriptionType": "max", "loginExpiresAt": "2027-01-21T03:56:19.000Z"}
)";
const std::string usage_begin = R"(
[/usage]
print {"is_error":false,"num_turns":0,"total_cost_usd":0,"local_command":"usage","result":")";

TEST_F(Metadata, OfClaudeIsReadFromUsageAndStatusCommands) {
    claude.set_script("print 2.1.318 (Claude Code)\n" + usage_begin +
                      R"(Your usage\n\nCurrent session: 45% used\nCurrent week (all models): 12% used"})" +
                      status);
    const Json metadata = observe("claude-code");
    EXPECT_EQ(metadata["plan"], "max");
    EXPECT_EQ(metadata["identityEmail"], "ann@example.org");
    EXPECT_EQ(metadata["loginExpiresAt"], 1800503779);
    EXPECT_EQ(metadata["limitsStatus"], "reported");
    EXPECT_EQ(metadata["limits"][0]["primary"]["usedPercent"], 45);
    EXPECT_EQ(metadata["limits"][0]["secondary"]["windowDurationMins"], 10080);
    const std::vector<Json> calls = claude.calls();
    ASSERT_EQ(calls.size(), 3);
    EXPECT_EQ(calls[1]["arguments"][1], "/usage");
    EXPECT_EQ(calls[1]["environment"]["TZ"], "UTC");
    EXPECT_EQ(calls[2]["arguments"], Json::array({"auth", "status"}));
}

// A version manager keeps both in a folder that is not in the search path of a desktop session.
TEST_F(Metadata, OfProgramsInstalledWithTheirOwnNodeIsRead) {
    put(".nvm/versions/node/v22.1.0/bin/node", 0700, "#!/bin/sh\necho '--new-option'\n");
    const auto program = put(".nvm/versions/node/v22.1.0/bin/agent", 0700, "#!/usr/bin/env node\n");
    EXPECT_TRUE(providers::supports_option(program, "--new-option"));
}

TEST_F(Metadata, OfClaudeReportsMissingLimitsOrSignIn) {
    claude.set_script("print 2.2.0\n" + usage_begin + R"(You use an API key"})" + status);
    Json metadata = observe("claude-code");
    EXPECT_EQ(metadata["limitsError"], "Claude returned no valid usage windows");
    EXPECT_EQ(metadata["plan"], "max");

    claude.set_script("print 2.2.0\n[/usage]\nprint {\"num_turns\": 1}" + status);
    metadata = observe("claude-code");
    EXPECT_EQ(metadata["limitsError"], "Official Claude renewal did not complete as a local usage check");

    claude.set_script("print 2.2.0\n[auth status]\nprint {\"loggedIn\": false}\nexit 1");
    EXPECT_EQ(reason("claude-code"), "The selected Claude profile is not authenticated");
}

TEST_F(Metadata, OfCodexIsReadFromItsAppServer) {
    const auto answers = platform::executable_path().parent_path() / "standins/codex/app-server.jsonl";
    // The stand-in answers after it has noted its input, because it can be ended at any time afterwards.
    codex.set_script("print Loading\nprint {\"id\":\"x\",\"method\":\"approve\"}\nread\nread\nplay " +
                     answers.string() + "\nread all");
    const Json metadata = observe("codex");
    EXPECT_EQ(metadata["plan"], "plus");
    EXPECT_EQ(metadata["identityEmail"], "ann@example.org");
    EXPECT_TRUE(metadata["identityGroup"].is_string());
    EXPECT_EQ(metadata["limits"].size(), 1);
    EXPECT_EQ(metadata["limits"][0]["primary"]["usedPercent"], 37);
    ASSERT_EQ(metadata["models"].size(), 2);
    EXPECT_EQ(metadata["models"][0]["efforts"],
              Json::array({"low", "medium", "high", "xhigh", "max", "ultra"}));
    EXPECT_EQ(metadata["activity"]["lifetimeTokens"], 1234567);
    const std::vector<Json> calls = codex.calls();
    EXPECT_EQ(calls[0]["arguments"][0], "app-server");
    EXPECT_THAT(
        calls,
        testing::Contains(Json{
            {"input",
             R"({"error":{"code":-32601,"message":"Metadata-only client; actions disabled"},"id":"x"})"}}));

    codex.set_script(R"(print {"id":1,"result":{}})"
                     "\n"
                     R"(print {"id":2,"result":{"account":null}})"
                     "\nread all");
    EXPECT_EQ(reason("codex"), "The selected Codex profile is not authenticated");
    // With the user's own service, no sign-in is needed.
    codex.set_script(R"(print {"id":1,"result":{}})"
                     "\nread\nread\nread\n"
                     R"(print {"id":2,"result":{"account":null,"requiresOpenaiAuth":false}})");
    EXPECT_EQ(observe("codex")["identityEmail"], nullptr);
    codex.set_script(
        R"(print {"id":1,"result":{}})"
        "\n"
        R"(print {"id":2,"error":{"message":"Your refresh token has expired. Please sign in again."}})"
        "\nread all");
    EXPECT_EQ(reason("codex"), "The selected Codex profile is not authenticated");
    codex.set_script("exit 1");
    EXPECT_THAT(reason("codex"),
                testing::AnyOf("CLI metadata stream closed", "CLI metadata input unavailable"));
}

}  // namespace
