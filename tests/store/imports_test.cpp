#include "store/imports/imports.h"

#include <future>
#include <gmock/gmock.h>
#include <set>

#include "failure_of.h"
#include "store/chats/conversations.h"
#include "store/chats/export.h"
#include "store/chats/messages.h"
#include "store/chats/organization.h"
#include "store/deletion.h"
#include "store/imports/preparation.h"
#include "store/imports/steps.h"
#include "store/records.h"
#include "test_workspace.h"

using namespace store;

namespace {

ImportedMessage message(const std::string& id, const std::string& text, const std::string& role = "user") {
    return {.id = id,
            .source_id = "source-" + id,
            .role = role,
            .text = text,
            .timestamp = "2024",
            .metadata = {}};
}

ImportedConversation conversation(const std::string& id, std::vector<ImportedMessage> messages) {
    return {.id = id,
            .source_id = "source-" + id,
            .provider = "openai",
            .account_id = "account",
            .title = "Title",
            .timestamp = 1'700'000'000,
            .messages = std::move(messages),
            .raw = {{"of", id}},
            .warnings = {"one"}};
}

Json report(int conversations, int messages, int updated = 0, int conflicts = 0) {
    return {{"newConversations", conversations},
            {"newMessages", messages},
            {"updatedMessages", updated},
            {"conflicts", conflicts},
            {"deduplicated", true}};
}

struct Imports : testing::Test {
    Imports() {
        for (const char* const id : {"garden", "house"})
            save_record(db, Table::projects, {{"id", id}});
        save_record(db, Table::import_jobs, {{"id", "job"}, {"status", "ready"}});
    }
    Json commit(const std::vector<ImportedConversation>& conversations, std::string_view project = "") {
        for (const ImportedConversation& item : conversations)
            stage_conversation(*test.workspace, "job", item);
        return commit_import(*test.workspace, "job", project, cancelled);
    }
    void create_chat(const char* id) {
        db.run("INSERT INTO conversations VALUES(?1,'account','openai',?2)", id,
               Blob{seal_payload({{"id", id}})});
    }
    std::string project_of(const char* id) { return load_organization(db, id)->at("projectId"); }
    int staged() { return staged_samples(db, "job", 0)["total"]; }

    TestWorkspace test;
    Connection& db = *test.lock();  // no other thread uses it
    std::atomic<bool> cancelled = false;
};

TEST_F(Imports, SaveConversationsWithMessagesAndSources) {
    EXPECT_EQ(commit({conversation("b", {message("1", "hello")}),
                      conversation("a", {message("2", ""), message("3", "")})}),
              report(2, 3));
    EXPECT_EQ(*load_header(db, "b"), (Json{{"id", "b"},
                                           {"sourceId", "source-b"},
                                           {"title", "Title"},
                                           {"timestamp", 1'700'000'000},
                                           {"currentNode", nullptr},
                                           {"accountId", "account"},
                                           {"provider", "openai"},
                                           {"type", "imported"},
                                           {"warnings", {"one"}}}));
    EXPECT_EQ(load_messages(db, "b")["messages"], (Json{{{"id", "1"},
                                                         {"sourceId", "source-1"},
                                                         {"parentId", nullptr},
                                                         {"role", "user"},
                                                         {"text", "hello"},
                                                         {"timestamp", "2024"},
                                                         {"metadata", nullptr}}}));
    const Record job = load_record(db, Table::import_jobs, "job");
    EXPECT_EQ(job->at("status"), "completed");
    EXPECT_EQ(job->at("report"), report(2, 3));
    EXPECT_EQ(*load_record(db, Table::source_imports, "job"), *job);
    EXPECT_EQ(staged(), 0);
    EXPECT_EQ(accounts_with_conversations(db, "openai"), std::vector<std::string>{"account"});
}

TEST_F(Imports, MergeWithoutLosingStoredMessages) {
    commit({conversation("a",
                         {message("1", "Hello"), message("2", "kept"), message("3", "same", "assistant")})});
    EXPECT_EQ(commit({conversation(
                  "a", {message("1", "Hello"), message("2", "kept"), message("3", "same", "assistant")})}),
              report(0, 0));
    EXPECT_EQ(commit({conversation("a", {message("1", "Hello there"), message("2", "changed"),
                                         message("3", "same, longer"), message("4", "new")})}),
              report(0, 1, 1, 2));
    std::vector<std::string> texts;
    const Json loaded = load_messages(db, "a");
    for (const Json& item : loaded["messages"])
        texts.push_back(item["text"]);
    EXPECT_THAT(texts, testing::ElementsAre("Hello there", "kept", "same", "new"));
    // A message that already belongs to another conversation stays there.
    EXPECT_EQ(commit({conversation("b", {message("1", "mine")})}), report(1, 0));
}

TEST_F(Imports, LeaveNothingAfterTheirChatIsDeleted) {
    for (int time = 0; time < 2; ++time) {
        EXPECT_EQ(commit({conversation("a", {message("1", "Hello")})}), report(1, 1))
            << "a deleted chat can be imported again";
        delete_conversation(db, "a");
        for (const std::string table : {"messages", "source_records", "organization"})
            EXPECT_FALSE(db.query("SELECT 1 FROM " + table).next()) << table;
    }
}

TEST_F(Imports, AssignConversationsToProjects) {
    stage_conversation(*test.workspace, "job", conversation("own", {}));
    map_staged(db, "job", "own", "house");
    stage_conversation(*test.workspace, "job", conversation("none", {}));
    map_staged(db, "job", "none", "");
    stage_conversation(*test.workspace, "job", conversation("back", {}));
    map_staged(db, "job", "back", "house");
    map_staged(db, "job", "back", std::nullopt);
    commit({conversation("a", {})}, "garden");
    EXPECT_EQ(project_of("own"), "house");
    EXPECT_EQ(project_of("none"), "");
    EXPECT_EQ(project_of("back"), "garden");
    EXPECT_EQ(project_of("a"), "garden");
    commit({conversation("a", {}), conversation("none", {})}, "house");
    EXPECT_EQ(project_of("a"), "garden");
    EXPECT_EQ(project_of("none"), "house");

    EXPECT_EQ(failure_of([&] { commit({}, "moon"); }), "Destination project does not exist");
    EXPECT_EQ(failure_of([&] { map_staged(db, "job", "a", ""); }), "Only a ready import can be mapped");
    EXPECT_EQ(failure_of([&] { map_staged(db, "other", "a", ""); }), "Unknown import");
}

TEST_F(Imports, ContinueIfAProjectIsDeletedMeanwhile) {
    for (const char* const id : {"first", "second"}) {
        stage_conversation(*test.workspace, "job", conversation(id, {message(id, "Hello")}));
        map_staged(db, "job", id, id == std::string_view{"first"} ? "house" : "garden");
    }
    delete_record(db, Table::projects, "house");
    EXPECT_EQ(commit({}), report(2, 2));
    EXPECT_EQ(project_of("first"), "");
    EXPECT_EQ(project_of("second"), "garden");
}

TEST_F(Imports, DoNotMoveAChatWhoseProjectIsUnreadable) {
    commit({conversation("a", {}), conversation("b", {})}, "garden");
    db.run("UPDATE organization SET payload='x' WHERE conversation_id='a'");
    EXPECT_EQ(commit({conversation("a", {message("1", "new")}), conversation("c", {})}, "house"),
              report(1, 1));
    EXPECT_EQ(project_of("c"), "house");
}

TEST_F(Imports, SkipUnreadableStoredMessages) {
    commit({conversation("a", {message("1", "Hello"), message("2", "Good")})});
    db.run("UPDATE messages SET payload='x' WHERE id='1'");
    EXPECT_EQ(commit({conversation(
                  "a", {message("1", "Hello"), message("2", "Good morning"), message("3", "new")})}),
              report(0, 1, 1));
}

TEST_F(Imports, ChangeNothingWhenCancelledOrUnreadable) {
    commit({conversation("old", {message("1", "Hello")})});
    const Json before = load_messages(db, "old");
    const auto rows = [&](const char* table) {
        Rows found = db.query("SELECT count(*) FROM " + std::string{table});
        return found.next() ? found.integer(0) : -1;
    };
    // Fails after the messages of the first two conversations are written.
    const auto fail = [&] {
        db.run("INSERT INTO staged(job_id,id,payload) VALUES('job','z',?1)",
               Blob{seal_payload({{"id", "z"}})});
        commit({conversation("a", {message("2", "new")}),
                conversation("old", {message("1", "Hello there"), message("3", "more")})});
    };
    for (const char* const sentence :
         {"Invalid staged data", "Import cancelled; no history changes committed"}) {
        EXPECT_EQ(failure_of(fail), sentence);
        EXPECT_FALSE(conversation_exists(db, "a"));
        EXPECT_EQ(load_messages(db, "old"), before);
        EXPECT_EQ(rows("messages"), 1);
        EXPECT_EQ(rows("source_records"), 1);
        EXPECT_EQ(staged(), 0);
        cancelled = true;
    }
}

TEST_F(Imports, BecomeVisibleAllAtOnce) {
    constexpr int conversations = 300;
    for (int i = 0; i < conversations; ++i) {
        const std::string id = std::to_string(i);
        stage_conversation(*test.workspace, "job",
                           conversation(id, {message(id + "a", "one"), message(id + "b", "two")}));
    }
    create_chat("chat");
    std::future<Json> import = std::async(
        std::launch::async, [&] { return commit_import(*test.workspace, "job", "garden", cancelled); });
    std::set<std::size_t> seen;
    while (!seen.contains(conversations + 1)) {
        const auto guard = test.lock();
        append_message(db, "chat", "user", "meanwhile", nullptr);
        seen.insert(readable_conversations(db).conversations->size());
        if (import.wait_for(std::chrono::seconds{0}) == std::future_status::ready) break;
    }
    EXPECT_EQ(import.get(), report(conversations, 2 * conversations));
    seen.insert(readable_conversations(db).conversations->size());
    EXPECT_THAT(seen, testing::IsSubsetOf({std::size_t{1}, std::size_t{conversations + 1}}));
    EXPECT_EQ(load_messages(db, "7")["messages"].size(), 2);
    EXPECT_FALSE(db.query("PRAGMA foreign_key_check").next());
}

TEST_F(Imports, DoNotRestoreAChatDeletedMeanwhile) {
    commit({conversation("0", {message("first", "Hello")})});
    stage_conversation(*test.workspace, "job", conversation("0", {message("next", "Hello again")}));
    for (int i = 1; i <= 100; ++i) {
        const std::string id = std::to_string(i);
        stage_conversation(*test.workspace, "job", conversation(id, {message(id, "one")}));
    }
    std::future<Json> import =
        std::async(std::launch::async, [&] { return commit_import(*test.workspace, "job", "", cancelled); });
    for (bool is_there = true; is_there;) {
        const auto guard = test.lock();
        const bool is_prepared =
            db.query("SELECT 1 FROM messages WHERE conversation_id=?1", temporary_conversation_id("0"))
                .next();
        if (!is_prepared && import.wait_for(std::chrono::seconds{0}) != std::future_status::ready) continue;
        delete_conversation(db, "0");
        is_there = false;
    }
    EXPECT_EQ(import.get()["newConversations"], 100);
    EXPECT_FALSE(conversation_exists(db, "0"));
    EXPECT_FALSE(db.query("SELECT 1 FROM messages WHERE id IN('first','next')").next());
}

TEST_F(Imports, AreOmittedFromCopiesUntilComplete) {
    commit({conversation("old", {message("1", "Hello")})});
    stage_conversation(*test.workspace, "job", conversation("a", {message("2", "new")}));
    stage_conversation(*test.workspace, "job", conversation("old", {message("3", "more")}));
    prepare_import(*test.workspace, "job", [] {});
    const auto copy = test.folder.path / "copy.sqlite3";
    copy_workspace(test.file(), copy);
    Connection copied{copy, Connection::read_only};
    EXPECT_FALSE(copied.query("PRAGMA foreign_key_check").next());
    EXPECT_FALSE(copied.query("SELECT 1 FROM staged").next());
    EXPECT_EQ(load_messages(copied, "old"), load_messages(db, "old"));
}

TEST_F(Imports, ShowTwentyStagedConversationsAtATime) {
    for (int i = 10; i < 35; ++i)
        stage_conversation(*test.workspace, "job", conversation(std::to_string(i), {}));
    stage_conversation(*test.workspace, "job", conversation("10", {message("m", "")}));
    stage_conversation(*test.workspace, "other", conversation("10", {}));
    const Json first = staged_samples(db, "job", 0);
    EXPECT_EQ(first["total"], 25);
    EXPECT_EQ(first["samples"].size(), 20);
    EXPECT_EQ(first["samples"][0]["messages"].size(), 1);
    EXPECT_EQ(staged_samples(db, "job", 20)["samples"][0]["id"], "30");
    EXPECT_EQ(staged_samples(db, "job", 99), (Json{{"samples", Json::array()}, {"total", 25}}));
    delete_staged(*test.workspace, "job");
    EXPECT_EQ(staged(), 0);
    EXPECT_EQ(staged_samples(db, "other", 0)["total"], 1);
}

TEST_F(Imports, ExportWhatCanBeImportedAgain) {
    commit({conversation("a", {message("1", "hello")})});
    Json exported = export_conversation(db, "a");
    EXPECT_EQ(exported["format"], "tavrel-conversations");
    const Json& item = exported["conversations"][0];
    EXPECT_EQ(item["id"], "source-a");
    EXPECT_EQ(item["title"], "Title");
    EXPECT_EQ(item["created_at"], 1'700'000'000);
    EXPECT_EQ(item["source"], *load_header(db, "a"));
    EXPECT_EQ(item["messages"], (Json{{{"id", "source-1"},
                                       {"parent_uuid", nullptr},
                                       {"role", "user"},
                                       {"text", "hello"},
                                       {"timestamp", "2024"},
                                       {"source_metadata", nullptr}}}));
    patch_organization(db, "a", {{"title", "Own"}});
    EXPECT_EQ(export_conversation(db, "a")["conversations"][0]["title"], "Own");
}

}  // namespace
