#include "runs/chat_account.h"

#include <gtest/gtest.h>

#include "base/time.h"
#include "store/chats/conversations.h"
#include "store/chats/organization.h"
#include "store/records.h"
#include "store/test_workspace.h"

using store::Table;

namespace {

struct ChatAccounts : testing::Test {
    ChatAccounts() {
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
    std::string chosen_account(const Json& agent = Json::object(), bool has_files = false) {
        const runs::ChatAccount found = runs::choose_chat_account(db, agent, chat, has_files);
        return found.account + '|' + found.model + '|' + found.effort;
    }

    TestWorkspace test;
    store::Workspace::Guard guard = test.lock();
    store::Connection& db = *guard;
    std::string chat;
};

TEST_F(ChatAccounts, KeepThePreviousAccountWhileItCanAnswer) {
    EXPECT_EQ(chosen_account(), "second||");
    EXPECT_EQ(chosen_account({{"accountId", "auto"}, {"permission", "full"}}), "second||");
    EXPECT_EQ(chosen_account({{"accountId", "claude"}, {"model", "opus"}}), "claude|opus|");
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
    EXPECT_EQ(chosen_account(), "auto||") << "another account continues";

    const std::string asked = store::create_conversation(db, "local", "", "");
    const auto account_in_other_chat = [&](const Json& agent, bool has_files) {
        return runs::choose_chat_account(db, agent, asked, has_files).account;
    };
    EXPECT_EQ(account_in_other_chat(Json(), false), "local");
    EXPECT_EQ(account_in_other_chat(Json(), true), "auto") << "a local model can't read photos";
    EXPECT_EQ(account_in_other_chat({{"permission", "work"}}, false), "auto")
        << "a local model can't change files";
    store::save_record(db, Table::tasks,
                       {{"id", "photo"},
                        {"conversationId", asked},
                        {"accountId", "claude"},
                        {"attachments", {{{"path", "a.png"}}}}});
    store::save_record(db, Table::tasks, {{"id", "broken"}, {"conversationId", asked}});
    EXPECT_EQ(account_in_other_chat(Json(), false), "claude") << "only this account has received the photo";
    db.run("UPDATE tasks SET payload=x'00' WHERE id='broken'");
    EXPECT_EQ(account_in_other_chat(Json(), false), "claude");
    use_up("claude", now + 600);
    use_up("second", now - 1);
    EXPECT_EQ(account_in_other_chat(Json(), false), "second")
        << "this account can read the photo, the local model can't";
}

TEST_F(ChatAccounts, UseTheUsersChoiceForTheChat) {
    choose({{"effort", "high"}});
    EXPECT_EQ(chosen_account(), "second||high");
    EXPECT_EQ(chosen_account({{"accountId", "claude"}, {"model", "opus"}}), "claude|opus|high");
    choose({{"accountId", "claude"}, {"model", ""}, {"effort", "low"}});
    EXPECT_EQ(chosen_account({{"accountId", "second"}, {"model", "opus"}}), "claude||low");
    add("claude", "claude-code", Json::array(), "disconnected");
    EXPECT_EQ(chosen_account({{"accountId", "second"}, {"model", "opus"}}), "second|opus|");
}

TEST_F(ChatAccounts, UseTheModelConfiguredForTheRole) {
    store::save_record(db, Table::settings, {{"id", "routing"}, {"roles", {{"planning", "second:opus"}}}});
    EXPECT_EQ(chosen_account(), "second|opus|");
}

}  // namespace
