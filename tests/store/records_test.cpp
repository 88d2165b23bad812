#include "store/records.h"

#include <gmock/gmock.h>

#include "failure_of.h"
#include "store/change_log.h"
#include "store/quick_record.h"
#include "store/record_index.h"
#include "test_workspace.h"

using namespace store;
using testing::ElementsAre;

namespace {

TEST(Records, AreLoadedAsSavedInTheirOrder) {
    TestWorkspace test;
    auto db = test.lock();
    save_record(*db, Table::agents, {{"id", "b"}, {"name", "Ada"}});
    save_record(*db, Table::agents, {{"id", "a"}, {"name", "Bob"}});
    save_record(*db, Table::agents, {{"id", "b"}, {"name", "Eve"}});
    const std::vector<Record> agents = load_records(*db, Table::agents);
    ASSERT_EQ(agents.size(), 2);
    EXPECT_EQ(*agents[0], (Json{{"id", "b"}, {"name", "Eve"}}));
    EXPECT_EQ(*load_record(*db, Table::agents, "a"), (Json{{"id", "a"}, {"name", "Bob"}}));
    delete_record(*db, Table::agents, "a");
    EXPECT_EQ(load_record(*db, Table::agents, "a"), nullptr);
}

TEST(Records, RejectInvalidData) {
    TestWorkspace test;
    auto db = test.lock();
    Json deep = 1;
    for (int i = 0; i < 128; ++i)
        deep = Json::array({deep});
    const std::pair<Json, const char*> cases[] = {
        {{{"id", std::string(199, 'x')}}, ""},
        {{{"id", std::string(200, 'x')}}, "Invalid record identifier"},
        {{{"id", ""}}, "Invalid record identifier"},
        {{{"id", 7}}, "Invalid record identifier"},
        {{{"name", "x"}}, "Invalid record identifier"},
        {{"id"}, "Invalid record identifier"},
        {{{"id", "deep"}, {"value", deep}}, "Invalid data"},
        {{{"id", "large"}, {"value", std::string(16 << 20, 'x')}}, "Record too large"},
    };
    for (const auto& [record, message] : cases)
        EXPECT_EQ(failure_of([&] { save_record(*db, Table::memory, record); }), message);
    EXPECT_EQ(load_records(*db, Table::memory).size(), 1);
}

// A copy from before the damage may still contain the record.
TEST(Records, AreNotOverwrittenIfUnreadable) {
    TestWorkspace test;
    const auto db = test.lock();
    save_record(*db, Table::agents, {{"id", "ada"}, {"name", "Ada"}});
    db->run("UPDATE agents SET payload='damaged'");
    EXPECT_TRUE(load_records(*db, Table::agents).empty());
    EXPECT_NE(failure_of([&] { save_record(*db, Table::agents, {{"id", "ada"}, {"name", "New"}}); }), "");
    EXPECT_TRUE(db->query("SELECT 1 FROM agents WHERE payload='damaged'").next());
}

TEST(QuickRecord, KeepsItsTextsWhileOthersAreOpened) {
    const TestWorkspace test;
    const std::string sealed = seal_payload({{"answer", "Tea is cheap"}, {"steps", {"reads", "writes"}}});
    const QuickRecord record{sealed};
    const std::string_view answer = record.text("answer");
    EXPECT_EQ(open_payload(seal_payload({{"other", std::string(100'000, 'x')}})).size(), 1);
    EXPECT_EQ(answer, "Tea is cheap");
    EXPECT_THAT(record.texts("steps"), ElementsAre("reads", "writes"));
}

TEST(Records, AreFoundWithTheRecordIndex) {
    TestWorkspace test;
    auto db = test.lock();
    const auto save = [&](const char* id, const char* status, const char* conversation) {
        save_record(*db, Table::tasks, {{"id", id}, {"status", status}, {"conversationId", conversation}});
    };
    save("t:2", "done", "c1");
    save("t:1", "running", "c1");
    save("u:1", "running", "c2");
    const auto found = [&](const RecordFilter& choice) { return find_ids(*db, Table::tasks, choice); };
    EXPECT_THAT(found({.conversation = "c1"}), ElementsAre("t:2", "t:1"));
    EXPECT_THAT(found({.statuses = {"running", "queued"}}), ElementsAre("t:1", "u:1"));
    EXPECT_THAT(found({.id_prefix = "t:"}), ElementsAre("t:2", "t:1"));
    EXPECT_THAT(found({.id_prefix = "t:", .statuses = {"running"}}), ElementsAre("t:1"));

    save("t:1", "done", "c3");
    delete_record(*db, Table::tasks, "t:2");
    EXPECT_THAT(found({.conversation = "c1"}), ElementsAre());
    EXPECT_THAT(found({.conversation = "c3"}), ElementsAre("t:1"));
    {
        const Savepoint undone{*db, "test"};
        save("t:1", "running", "c1");
    }
    EXPECT_THAT(found({.statuses = {"done"}, .conversation = "c3"}), ElementsAre("t:1"));

    // Another connection finds the same records, and records that it writes are found here.
    Connection other{test.file(), Connection::read_only};
    const std::string sealed = seal_payload({{"id", "new"}, {"conversationId", "c9"}});
    Connection writer{test.file(), Connection::read_write};
    writer.run("INSERT INTO tasks VALUES('new',?1)", Blob{sealed});
    EXPECT_THAT(found({.conversation = "c9"}), ElementsAre("new"));
    const auto reader = open_read_only(test.file());
    EXPECT_THAT(find_ids(*reader, Table::tasks, {.conversation = "c3"}), ElementsAre("t:1"));
}

// A tool server writes while the app has all records in memory.
TEST(Records, AreIndexedFromTheChangeLogOfAnotherProcess) {
    TestWorkspace test;
    Connection other{test.file(), Connection::read_write};
    open_record_index(other);
    enable_change_log(other);
    const auto save = [&](const char* id, const char* kind) {
        save_record(other, Table::attachments, {{"id", id}, {"kind", kind}});
    };
    const auto db = test.lock();
    const auto found = [&] { return find_ids(*db, Table::attachments, {.kind = "photo"}); };
    save("a", "photo");
    EXPECT_THAT(found(), ElementsAre("a"));

    const std::uint64_t before = db->version("attachments");
    save_record(other, Table::settings, {{"id", "s"}, {"kind", "photo"}});
    EXPECT_EQ(db->version("attachments"), before);
    EXPECT_THAT(find_ids(*db, Table::settings, {.kind = "photo"}), ElementsAre("s"));
    save("b", "photo");
    save("a", "film");
    EXPECT_EQ(db->rows_written_since("attachments", before)->size(), 2u);
    {
        const Savepoint undone{*db, "test"};
        EXPECT_THAT(found(), ElementsAre("b"));
    }
    EXPECT_THAT(found(), ElementsAre("b"));

    for (int i = 0; i < 150; ++i)  // more than it reports at once
        save("c", i % 2 == 0 ? "film" : "photo");
    EXPECT_THAT(found(), ElementsAre("b", "c"));
    delete_record(other, Table::attachments, "b");
    EXPECT_THAT(found(), ElementsAre("c"));
    save("d", "photo");
    EXPECT_THAT(found(), ElementsAre("c", "d"));

    const std::uint64_t then = db->version("attachments");
    delete_record(other, Table::attachments, "c");
    save("e", "photo");
    EXPECT_FALSE(db->rows_written_since("attachments", then))
        << "deleted rows are unknown, so the whole table has to be read";
}

TEST(Records, StayCachedWithinTheMemoryLimit) {
    const TestWorkspace with_a_key;
    PayloadCache cache{100'000};
    const auto sealed = [](int number) {
        return seal_payload({{"text", std::string(20'000, 'x')}, {"number", number}});
    };
    std::vector<std::string> payloads;
    std::vector<Record> opened;
    for (int i = 0; i < 10; ++i) {
        payloads.push_back(sealed(i));
        opened.push_back(cache.open("tasks", std::to_string(i), payloads.back()));
        EXPECT_EQ(cache.open("tasks", "0", payloads[0]), opened[0]);  // in use, so it stays cached
        EXPECT_LE(cache.bytes(), 100'000);
    }
    EXPECT_EQ(cache.open("tasks", "9", payloads[9]), opened[9]);
    EXPECT_NE(cache.open("tasks", "1", payloads[1]), opened[1]);  // no longer cached, so it was opened again
    EXPECT_EQ(*cache.open("tasks", "1", payloads[1]), *opened[1]);
    cache.clear();
    EXPECT_EQ(cache.bytes(), 0);
}

TEST(Records, KeepTheWorkFolderOfProjects) {
    TestWorkspace test;
    auto db = test.lock();
    const auto slug = [&](const Json& project) {
        save_record(*db, Table::projects, project);
        return std::string{
            base::text(*load_record(*db, Table::projects, base::text(project, "id")), "workSlug")};
    };
    const std::string first = slug({{"id", "p"}, {"name", " Můj – plán 7! "}});
    EXPECT_THAT(first, testing::MatchesRegex("můj-plán-7-[0-9a-f]{12}"));
    EXPECT_EQ(slug({{"id", "p"}, {"name", "Other"}, {"workSlug", "../x"}}), first);
    std::string long_name;
    for (int i = 0; i < 300; ++i)
        long_name += "ů";
    const std::string cut = slug({{"id", "long"}, {"name", long_name}});
    EXPECT_LE(cut.size(), 200);
    EXPECT_EQ(slug({{"id", "long"}, {"name", long_name}}), cut);
}

}  // namespace
