#include "store/deletion.h"

#include <gmock/gmock.h>

#include "base/files.h"
#include "failure_of.h"
#include "store/chats/conversations.h"
#include "store/chats/organization.h"
#include "store/chats/search.h"
#include "store/records.h"
#include "test_workspace.h"

using namespace store;

namespace {

struct Deletion : testing::Test {
    std::string refusal(const char* kind, const char* id) {
        return failure_of([&] { std::ignore = delete_with_references(db, kind, id); });
    }
    Json agent(const char* id) { return *load_record(db, Table::agents, id); }

    TestWorkspace test;
    store::Workspace::Guard guard = test.lock();
    Connection& db = *guard;
};

TEST_F(Deletion, RemovesReferencesToAnAgent) {
    save_record(db, Table::accounts, {{"id", "account"}});
    save_record(db, Table::agents, {{"id", "gone"}, {"name", "Unmistakable"}});
    save_record(db, Table::agents,
                {{"id", "boss"}, {"juniors", {"gone", "a", "gone", "b"}}, {"advisorId", "gone"}});
    const std::string chat = create_conversation(db, "account", "", "gone");
    save_record(db, Table::tasks, {{"id", "t"}, {"agentId", "gone"}, {"status", "preparing-attachments"}});
    EXPECT_EQ(refusal("agents", "gone"), "Finish, cancel or reject this record's pending tasks first");
    EXPECT_EQ(agent("boss")["advisorId"], "gone");

    save_record(db, Table::tasks, {{"id", "t"}, {"agentId", "gone"}, {"status", "completed"}});
    EXPECT_EQ(refusal("agents", "gone"), "");
    EXPECT_EQ(load_record(db, Table::agents, "gone"), nullptr);
    EXPECT_EQ(agent("boss"), (Json{{"id", "boss"}, {"juniors", {"a", "b"}}, {"advisorId", ""}}));
    EXPECT_EQ(load_header(db, chat)->at("agentId"), nullptr);
    EXPECT_EQ(load_record(db, Table::tasks, "t")->at("agentId"), "gone");
    EXPECT_THAT(*find_text(db, "unmistakable"), testing::IsEmpty());
}

TEST_F(Deletion, IsRefusedWhileATeamUsesTheRecord) {
    const auto member = [](const char* agent, const char* account) {
        return Json{{"agent", {{"id", agent}}}, {"account", {{"id", account}}}};
    };
    Json team{{"id", "team-run:1"},
              {"kind", "team-run"},
              {"status", "running"},
              {"snapshot",
               {{"projectId", "garden"},
                {"lead", member("ada", "first")},
                {"workers", {member("ben", "first"), member("cyd", "second")}}}}};
    save_record(db, Table::settings, team);
    const std::pair<Table, const char*> needed[] = {{Table::agents, "ada"},
                                                    {Table::agents, "cyd"},
                                                    {Table::accounts, "second"},
                                                    {Table::projects, "garden"}};
    for (const auto& [table, id] : needed) {
        save_record(db, table, {{"id", id}});
        EXPECT_THAT(refusal(name_of(table), id), testing::HasSubstr("pending tasks first")) << id;
    }
    team["status"] = "completed";
    save_record(db, Table::settings, team);
    for (const auto& [table, id] : needed)
        EXPECT_EQ(refusal(name_of(table), id), "") << id;
}

TEST_F(Deletion, KeepsTheChatsOfAProject) {
    save_record(db, Table::accounts, {{"id", "account"}});
    save_record(db, Table::projects, {{"id", "gone"}});
    save_record(db, Table::agents, {{"id", "a"}, {"projects", {"gone", "stays"}}});
    const std::string chat = create_conversation(db, "account", "gone", "");
    EXPECT_EQ(refusal("projects", "gone"), "");
    EXPECT_EQ(load_organization(db, chat)->at("projectId"), "");
    EXPECT_EQ(agent("a")["projects"], Json{"stays"});
}

TEST_F(Deletion, RemovesTheSignInAndKeysOfAnAccount) {
    const auto sign_in = test.folder.path / "profiles" / "gone";
    base::make_private_folder(sign_in);
    save_record(db, Table::accounts, {{"id", "gone"}, {"profile", "isolated"}});
    save_record(db, Table::settings, {{"id", "api-key:gone"}});
    save_record(db, Table::settings,
                {{"id", "s"}, {"kind", "schedule"}, {"accountId", "gone"}, {"model", "m"}});
    save_record(db, Table::agents, {{"id", "own"}, {"accountId", "gone"}, {"model", "m"}});
    save_record(db, Table::agents,
                {{"id", "other"}, {"accountId", "x"}, {"fallbackAccounts", {"gone", "y"}}});
    save_record(db, Table::accounts,
                {{"id", "again"}, {"duplicateOf", "gone"}, {"diagnostics", "already connected as Gone"}});
    EXPECT_EQ(refusal("accounts", "gone"), "");
    EXPECT_FALSE(exists(sign_in));
    EXPECT_EQ(load_record(db, Table::settings, "api-key:gone"), nullptr);
    EXPECT_EQ(load_record(db, Table::settings, "s")->at("accountId"), "");
    EXPECT_EQ(agent("own"), (Json{{"id", "own"}, {"accountId", ""}, {"model", ""}}));
    EXPECT_EQ(agent("other")["fallbackAccounts"], Json{"y"});
    const store::Record again = load_record(db, Table::accounts, "again");
    EXPECT_TRUE(again->at("duplicateOf").is_null());
    EXPECT_EQ(again->at("diagnostics"), "Configuration changed. Check connection.");
}

TEST_F(Deletion, RemovesNotesDerivedFromAChat) {
    save_record(db, Table::accounts, {{"id", "account"}});
    const auto add_chat = [&](const std::string& task) {
        const std::string chat = create_conversation(db, "account", "", "");
        save_record(db, Table::tasks, {{"id", task}, {"conversationId", chat}, {"status", "completed"}});
        const Json notes[] = {{{"id", "auto-" + task}, {"kind", "run-digest"}, {"conversationId", chat}},
                              {{"id", "summary-" + chat}, {"kind", "conversation-summary"}},
                              {{"id", "by-agent-" + task}, {"source", "agent"}, {"sources", {chat}}}};
        for (const Json& note : notes)
            save_record(db, Table::memory, note);
        return chat;
    };
    const auto notes = [&] { return find_ids(db, Table::memory, {}); };
    const std::string gone = add_chat("t");
    const std::string stays = add_chat("u");
    delete_conversation(db, gone);
    EXPECT_THAT(notes(), testing::ElementsAre("by-agent-t", "auto-u", "summary-" + stays, "by-agent-u"));

    // Migration: state that earlier versions left.
    db.run("DELETE FROM organization WHERE conversation_id=?1", stays);
    db.run("DELETE FROM conversations WHERE id=?1", stays);
    delete_record(db, Table::settings, "migration:notes-of-deleted-chats");
    delete_notes_of_deleted_chats(db);
    EXPECT_THAT(notes(), testing::ElementsAre("by-agent-t", "by-agent-u"));
}

TEST_F(Deletion, ChangesNothingWhenItFails) {
    save_record(db, Table::accounts, {{"id", "../x"}});
    save_record(db, Table::agents, {{"id", "own"}, {"accountId", "../x"}});
    EXPECT_EQ(refusal("accounts", "../x"), "Cannot remove an account with an invalid profile identifier");
    EXPECT_NE(load_record(db, Table::accounts, "../x"), nullptr);
    EXPECT_EQ(agent("own")["accountId"], "../x");
    EXPECT_EQ(refusal("tasks", "t"), "Only agents and projects can be deleted");
    EXPECT_EQ(refusal("memory", "none"), "Record not found");
}

TEST_F(Deletion, RestoresTheSignInIfItFails) {
    const auto sign_in = test.folder.path / "profiles" / "stays";
    base::make_private_folder(sign_in);
    save_record(db, Table::accounts, {{"id", "stays"}, {"profile", "isolated"}});
    const auto refuse = [](void*) { return 1; };
    sqlite3_commit_hook(db.handle(), refuse, nullptr);
    EXPECT_EQ(refusal("accounts", "stays"), database_failure);
    sqlite3_commit_hook(db.handle(), nullptr, nullptr);
    EXPECT_NE(load_record(db, Table::accounts, "stays"), nullptr);
    EXPECT_TRUE(exists(sign_in));

    // State after a kill just before the deletion is saved.
    for (const char* const id : {"stays", "gone"}) {
        base::make_private_folder(test.folder.path / "deleted-sign-ins" / id);
    }
    std::filesystem::remove(sign_in);
    restore_sign_ins(db);
    EXPECT_TRUE(exists(sign_in));
    EXPECT_FALSE(exists(test.folder.path / "profiles" / "gone"));
}

}  // namespace
