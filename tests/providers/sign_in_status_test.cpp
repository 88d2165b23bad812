#include "providers/sign_in_status.h"

#include "base/failure.h"
#include "home.h"
#include "standins/agent.h"

using SignInStatus = Home;

TEST_F(SignInStatus, IsReadFromTheOfficialProgram) {
    AgentStandIn claude{home_ / "bin", "claude"};
    AgentStandIn codex{home_ / "bin", "codex"};
    const Json none;
    const struct {
        const char* method;
        const char* script;
        const char* status;
        Json email;
        bool has_group;
    } cases[] = {
        {"claude-code", R"(print {"loggedIn": true, "email": "eva@example.org", "orgId": null})", "connected",
         "eva@example.org", true},
        {"claude-code", R"(print {"loggedIn": true, "email": "  "})", "connected", "  ", false},
        {"claude-code", "print Welcome", "connected", none, false},
        {"claude-code", R"(print {"loggedIn": false})", "not-configured", none, false},
        {"codex", R"(print {"loggedIn": false})", "connected", none, false},
        {"codex", "print {\"email\": \"eva@example.org\"}\nexit 1", "not-configured", none, false},
    };
    for (const auto& [method, script, status, email, has_group] : cases) {
        const bool is_codex = std::string_view{method} == "codex";
        (is_codex ? codex : claude)
            .set_script("exit 9\n" + std::string{is_codex ? "[login status]\n" : "[auth status]\n"} + script);
        const Json answer = providers::discover_sign_in(home_, {{"id", "a"}, {"method", method}});
        EXPECT_EQ(answer["status"], status) << script;
        EXPECT_EQ(answer["identityEmail"], email) << script;
        EXPECT_EQ(answer["identityGroup"].is_string(), has_group) << script;
        EXPECT_EQ(answer["capabilities"].empty(), answer["status"] != "connected");
    }
}

TEST_F(SignInStatus, OfCodexIsConnectedWithACustomModelService) {
    AgentStandIn codex{home_ / "bin", "codex"};
    for (const bool needed : {false, true}) {
        codex.set_script(std::string{"print {\"id\":1,\"result\":{}}\nread\nread\nread\n"} +
                         R"(print {"id":2,"result":{"account":null,"requiresOpenaiAuth":)" +
                         (needed ? "true" : "false") + "}}\nread all\n[login status]\nexit 1");
        const Json answer = providers::discover_sign_in(home_, {{"id", "a"}, {"method", "codex"}});
        EXPECT_EQ(answer["status"], needed ? "not-configured" : "connected");
    }
}

TEST_F(SignInStatus, ReportsStartErrorsAndTimeouts) {
    const Json account{{"id", "a"}, {"method", "codex"}};
    const auto reason = [&](std::chrono::milliseconds time) -> std::string {
        try {
            return providers::discover_sign_in(home_, account, {}, time).dump();
        } catch (const Failure& failure) {
            return failure.what();
        }
    };
    put("bin/codex", 0700, "#!/no/such/interpreter\n");
    EXPECT_EQ(reason(std::chrono::minutes{1}), "Cannot launch official CLI");
    std::filesystem::remove(home_ / "bin/codex");
    AgentStandIn codex{home_ / "bin", "codex"};
    codex.set_script("stubborn\nsleep 1000");
    EXPECT_EQ(reason(std::chrono::milliseconds{50}), "CLI status timed out");
}
