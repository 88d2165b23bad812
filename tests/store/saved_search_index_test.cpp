#include "store/chats/saved_search_index.h"

#include <csignal>
#include <future>
#include <gmock/gmock.h>
#include <sys/resource.h>

#include "../wait_until.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/chats/search.h"
#include "store/chats/search_indexer.h"
#include "store/deletion.h"
#include "store/records.h"
#include "test_workspace.h"

using namespace store;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

namespace fs = std::filesystem;

// A workspace that is large enough for a saved search index. Each chat has a message with a unique word.
class SavedSearchIndex : public testing::Test {
  protected:
    SavedSearchIndex() {
        auto db = test.lock();
        db->run("INSERT INTO attachments VALUES('large',zeroblob(17000000))");
        save_record(*db, Table::accounts, {{"id", "account"}, {"provider", "openai"}});
        save_record(*db, Table::memory, {{"id", "note"}, {"text", "umbrella"}});
        Savepoint savepoint{*db, "chats"};
        for (int i = 0; i < 200; ++i) {
            chats.push_back(create_conversation(*db, "account", "", ""));
            append_message(*db, chats.back(), "user", word(i), {});
        }
        savepoint.release();
    }

    static std::string word(int chat) { return "secret" + std::to_string(chat) + "word"; }

    // Opens the workspace as the app does and waits until every word can be found.
    void start() {
        indexer.reset();
        test.reopen();
        index();
    }
    void index() {
        if (!indexer) indexer = std::make_unique<SearchIndexer>(*test.workspace);
        wait_until([&] { return index_state(*test.lock()) == IndexState::complete; }, "the index");
    }
    // Changes the workspace while nothing updates the search index.
    void change_while_closed(const std::function<void(Connection& db)>& change) {
        indexer.reset();
        test.reopen();
        change(*test.lock());
    }

    std::vector<std::string> found(const std::string& query) {
        return find_text(*test.lock(), query).value();
    }
    ino_t saved() const {
        struct stat info {};
        return ::stat(file().c_str(), &info) == 0 ? info.st_ino : 0;
    }
    fs::path file() const { return saved_index_file(test.file()); }

    void expect_all_found() {
        EXPECT_THAT(found("umbrella"), ElementsAre("memory:note"));
        for (const int chat : {0, 77, 199})
            EXPECT_THAT(found(word(chat)), ElementsAre(chats[static_cast<std::size_t>(chat)]));
    }

    TestWorkspace test;
    std::vector<std::string> chats;
    std::unique_ptr<SearchIndexer> indexer;
};

TEST_F(SavedSearchIndex, IsLoadedAndUpdatedWithLaterChanges) {
    start();
    expect_all_found();
    const ino_t first = saved();
    ASSERT_NE(first, 0);
    EXPECT_EQ(base::read_file(file(), 1 << 30).find("secret"), std::string::npos);

    change_while_closed([&](Connection& db) {
        db.run("DELETE FROM messages WHERE conversation_id=?1", chats[0]);
        save_record(db, Table::memory, {{"id", "note"}, {"text", "sunshade"}});
        // Deletes the last message. A new one takes its rowid.
        db.run("DELETE FROM messages WHERE conversation_id=?1", chats[199]);
        append_message(db, chats[5], "user", "lighthouse", {});
        const std::string payload = seal_payload({{"text", "changed"}});
        db.run("UPDATE messages SET payload=?2 WHERE conversation_id=?1", chats[7], Blob{payload});
        db.run("UPDATE messages SET conversation_id=?2 WHERE conversation_id=?1", chats[8], chats[9]);
    });
    start();
    EXPECT_EQ(saved(), first);
    for (const std::string& gone : {word(0), word(7), word(199), std::string{"umbrella"}})
        EXPECT_THAT(found(gone), IsEmpty()) << gone;
    EXPECT_THAT(found("sunshade"), ElementsAre("memory:note"));
    EXPECT_THAT(found("lighthouse"), ElementsAre(chats[5]));
    EXPECT_THAT(found("changed"), ElementsAre(chats[7]));
    EXPECT_THAT(found(word(8)), ElementsAre(chats[9]));
    EXPECT_THAT(found(word(77)), ElementsAre(chats[77]));

    // Later messages are not in the saved index.
    append_message(*test.lock(), chats[5], "user", "harbour", {});
    EXPECT_THAT(found("harbour"), ElementsAre(chats[5]));
    start();
    EXPECT_EQ(saved(), first);
    EXPECT_THAT(found("harbour"), ElementsAre(chats[5]));
}

TEST_F(SavedSearchIndex, IsDeletedWithAnyChatOrNote) {
    const std::function<void(Connection&)> deletions[] = {
        [&](Connection& db) { delete_conversation(db, chats[77]); },
        [&](Connection& db) { delete_note(db, "note"); },
    };
    for (const auto& delete_text : deletions) {
        start();
        ASSERT_NE(saved(), 0);
        delete_text(*test.lock());
        EXPECT_EQ(saved(), 0) << "the saved index contains deleted texts";
        indexer.reset();
        EXPECT_EQ(saved(), 0) << "a new index after each deletion would take seconds";
    }
    start();
    EXPECT_NE(saved(), 0);
    EXPECT_THAT(found(word(77)), IsEmpty());
    EXPECT_THAT(found("umbrella"), IsEmpty());
    EXPECT_THAT(found(word(78)), ElementsAre(chats[78]));
}

TEST_F(SavedSearchIndex, IsDiscardedIfAChatIsDeletedDuringSaving) {
    const fs::path unfinished = test.file().native() + "-new-words.sealed";
    const auto saving = std::async(std::launch::async, [&] { save_search_index(*test.workspace, {}); });
    wait_until([&] { return fs::exists(unfinished) || saved() != 0; }, "the file");
    delete_conversation(*test.lock(), chats[0]);
    saving.wait();
    EXPECT_EQ(saved(), 0);
    start();
    EXPECT_THAT(found(word(0)), IsEmpty());
    EXPECT_THAT(found(word(1)), ElementsAre(chats[1]));
}

TEST_F(SavedSearchIndex, IsRebuiltIfUnusable) {
    start();
    const std::string intact = base::read_file(file(), 1 << 30);
    const std::function<void()> cases[] = {
        [&] { fs::remove(file()); },
        [&] { base::write_file(file(), ""); },
        [&] { fs::resize_file(file(), intact.size() / 2); },
        [&] {
            std::string damaged = intact;
            damaged[damaged.size() / 2] ^= 1;
            base::write_file(file(), damaged);
        },
        [&] { base::write_file(file(), std::string(intact.size(), 'x')); },  // as if sealed with another key
        [&] {
            // An index with another schema.
            base::write_file(file(), "");
            Connection other{file(), Connection::read_write};
            other.run_script("CREATE TABLE texts(row); PRAGMA user_version=1000");
        },
        [&] { base::write_file(test.file().native() + "-new-words.sealed", intact); },  // left by a kill
    };
    for (const auto& spoil : cases) {
        indexer.reset();
        spoil();
        start();
        expect_all_found();
        EXPECT_GE(fs::file_size(file()), intact.size() / 2);
        start();
        expect_all_found();
    }
    // Most of the indexed records are replaced.
    const ino_t before = saved();
    change_while_closed([&](Connection& db) {
        for (std::size_t i = 100; i < chats.size(); ++i)
            db.run("DELETE FROM messages WHERE conversation_id=?1", chats[i]);
        for (int i = 0; i < 400; ++i)
            save_record(db, Table::memory, {{"id", std::to_string(i)}, {"text", "note" + std::to_string(i)}});
    });
    start();
    EXPECT_NE(saved(), before);
    EXPECT_THAT(found("note399"), ElementsAre("memory:399"));
    EXPECT_THAT(found(word(199)), IsEmpty());
}

// Replaces the contents as a restore does.
TEST_F(SavedSearchIndex, StaysUsableAfterARestore) {
    start();
    append_message(*test.lock(), chats[5], "user", "harbour", {});
    {
        const auto db = test.lock();
        db->run("DELETE FROM messages WHERE conversation_id=?1", chats[5]);
        db->clear_caches();
        index_all_later(*db);
        EXPECT_THAT(find_text(*db, word(77)).value(), IsEmpty());
    }
    index();
    EXPECT_THAT(found("harbour"), IsEmpty());
    EXPECT_THAT(found(word(5)), IsEmpty());
    expect_all_found();
}

TEST_F(SavedSearchIndex, IsNotNeededOnAFullDisk) {
    test.reopen();
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit before{};
    ::getrlimit(RLIMIT_FSIZE, &before);
    const rlimit small{1 << 15, before.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &small);
    index();
    ::setrlimit(RLIMIT_FSIZE, &before);
    expect_all_found();
    EXPECT_FALSE(fs::exists(file()));
    EXPECT_FALSE(fs::exists(test.file().native() + "-new-words.sealed"));
}

}  // namespace
