#include "chat/drafts.h"

#include <gmock/gmock.h>

#include "base/time.h"
#include "runs/test_profile.h"
#include "standins/agent.h"
#include "store/failure_of.h"
#include "store/records.h"

using namespace testing;

namespace {

class Drafts : public Test {
  protected:
    Drafts() {
        store::save_record(*test.lock(), store::Table::accounts,
                           {{"id", "c"},
                            {"method", "claude-code"},
                            {"status", "connected"},
                            {"profile", "own"},
                            {"executable", claude.program().string()}});
    }
    Json draft(const char* kind, const std::string& answer, const std::string& input = "a helper") {
        claude.set_script("read all\nprint " + base::serialize_json({{"result", answer}}));
        return chat::write_draft(test.profile, {.kind = kind, .input = input, .language = "cs"});
    }
    std::string error_of(const char* kind, const std::string& answer, const std::string& input = "a helper") {
        return failure_of([&] { draft(kind, answer, input); });
    }
    TestProfile test;
    AgentStandIn claude{test.folder.path / "bin", "claude"};
};

TEST_F(Drafts, AreParsedFromTheAnswer) {
    const Json agent = draft("agent",
                             "Sure:\n```json\n{\"name\":\" Max \",\"instructions\":\"Help.\","
                             "\"permission\":\"full\",\"browser\":\"yes\"}\n```");
    EXPECT_EQ(agent, (Json{{"name", "Max"},
                           {"role", ""},
                           {"personality", "Help."},
                           {"permission", "ask"},
                           {"browser", false}}));
    EXPECT_EQ(draft("voice", R"({"tone":"Calm","formality":"Formal"})")["formality"], "");
    std::string asked;
    for (const Json& call : claude.calls())
        asked += base::text(call, "input");
    EXPECT_THAT(asked, HasSubstr("Write name, role and instructions in Czech."));
}

TEST_F(Drafts, SkipAccountsThatAreUsedUp) {
    const Json able = *store::load_record(*test.lock(), store::Table::accounts, "c");
    Json tired = able;
    tired.update({{"id", "tired"}, {"executable", "/gone"}});
    store::delete_record(*test.lock(), store::Table::accounts, "c");
    for (const Json& account : {tired, able})
        store::save_record(*test.lock(), store::Table::accounts, account);
    store::save_record(*test.lock(), store::Table::settings,
                       {{"id", "account-limit:tired"},
                        {"configuration", tired},
                        {"status", "rejected"},
                        {"resetsAt", base::now_seconds() + 600},
                        {"at", 1}});
    EXPECT_EQ(draft("voice", R"({"tone":"Calm"})")["tone"], "Calm");
}

TEST_F(Drafts, ReportWhyTheyFailed) {
    EXPECT_EQ(error_of("poem", "", " a "), "Write a few words first");
    EXPECT_EQ(error_of("poem", ""), "Unknown draft");
    EXPECT_EQ(error_of("agent", "} no {"), "The model gave no usable answer; try again");
    EXPECT_EQ(error_of("agent", "You've hit your 5-hour limit · resets 8:50pm (UTC)"),
              "The account hit its usage limit: You've hit your 5-hour limit · resets 8:50pm (UTC)");
    EXPECT_EQ(error_of("agent", "Invalid API key · Please run /login"),
              "Sign-in expired: renew the sign-in, then check the connection.");
    EXPECT_EQ(error_of("agent", R"({"name":"Max"})"),
              "The model gave no usable agent; try a longer description");
    store::delete_record(*test.lock(), store::Table::accounts, "c");
    EXPECT_EQ(error_of("agent", "{}"), "Connect a Claude or Codex account first");
}

}  // namespace
