#include "runs/answering.h"

#include <gtest/gtest.h>

#include "base/time.h"
#include "store/chats/conversations.h"
#include "store/chats/organization.h"
#include "store/records.h"
#include "store/test_workspace.h"

using store::Table;

namespace {

struct Answers : testing::Test {
    Answers() {
        add("local", "ollama", {"llama"});
        add("claude", "claude-code", Json::array());
        add("second", "claude-code", Json::array());
        chat = store::create_conversation(db, "second", "", "");
    }
    void add(const char* id, const char* method, const Json& models, const char* status = "connected") {
        store::save_record(db, Table::accounts,
                           {{"id", id},
                            {"method", method},
                            {"status", status},
                            {"capabilities", {"chat"}},
                            {"models", models}});
    }
    void choose(const Json& choice) { store::patch_organization(db, chat, {{"chatChoice", choice}}); }
    std::string who(const Json& agent = Json::object(), bool has_files = false) {
        const runs::Answering found = runs::answering_in(db, agent, chat, has_files);
        return found.account + '|' + found.model + '|' + found.effort;
    }

    TestWorkspace test;
    store::Workspace::Guard guard = test.lock();
    store::Connection& db = *guard;
    std::string chat;
};

TEST_F(Answers, StayWithTheAccountOfTheChatWhileThatCanGiveThem) {
    EXPECT_EQ(who(), "second||");
    EXPECT_EQ(who({{"accountId", "auto"}, {"permission", "full"}}), "second||");
    EXPECT_EQ(who({{"accountId", "claude"}, {"model", "opus"}}), "claude|opus|");
    const std::int64_t now = base::now_seconds();
    const auto use_up = [&](const char* account, std::int64_t until) {
        store::save_record(db, Table::settings,
                           {{"id", std::string{"account-limit:"} + account},
                            {"configuration", {{"method", "claude-code"}}},
                            {"status", "rejected"},
                            {"resetsAt", until},
                            {"at", now}});
    };
    use_up("second", now + 600);
    EXPECT_EQ(who(), "auto||") << "somebody else goes on";

    const std::string asked = store::create_conversation(db, "local", "", "");
    const auto in_other = [&](const Json& agent, bool has_files) {
        return runs::answering_in(db, agent, asked, has_files).account;
    };
    EXPECT_EQ(in_other(Json(), false), "local");
    EXPECT_EQ(in_other(Json(), true), "auto") << "a model on this computer sees no photos";
    EXPECT_EQ(in_other({{"permission", "work"}}, false), "auto") << "nor does it change files";
    store::save_record(db, Table::tasks,
                       {{"id", "photo"},
                        {"conversationId", asked},
                        {"accountId", "claude"},
                        {"attachments", {{{"path", "a.png"}}}}});
    store::save_record(db, Table::tasks, {{"id", "broken"}, {"conversationId", asked}});
    EXPECT_EQ(in_other(Json(), false), "claude") << "only there is the photo known";
    db.run("UPDATE tasks SET payload=x'00' WHERE id='broken'");
    EXPECT_EQ(in_other(Json(), false), "claude");
    use_up("claude", now + 600);
    use_up("second", now - 1);
    EXPECT_EQ(in_other(Json(), false), "second") << "that can look at it, which the local model can't";
}

TEST_F(Answers, ComeAsThePersonChoseForTheChat) {
    choose({{"effort", "high"}});
    EXPECT_EQ(who(), "second||high");
    EXPECT_EQ(who({{"accountId", "claude"}, {"model", "opus"}}), "claude|opus|high");
    choose({{"accountId", "claude"}, {"model", ""}, {"effort", "low"}});
    EXPECT_EQ(who({{"accountId", "second"}, {"model", "opus"}}), "claude||low");
    add("claude", "claude-code", Json::array(), "disconnected");
    EXPECT_EQ(who({{"accountId", "second"}, {"model", "opus"}}), "second|opus|");
}

TEST_F(Answers, ComeFromTheModelThatIsSetForAutomaticWork) {
    store::save_record(db, Table::settings, {{"id", "routing"}, {"roles", {{"planning", "second:opus"}}}});
    EXPECT_EQ(who(), "second|opus|");
}

}  // namespace
