#include "store/connection.h"

#include <gtest/gtest.h>

#include "../unprivileged_user.h"
#include "base/failure.h"
#include "failure_of.h"
#include "test_workspace.h"

using namespace store;

namespace {

TEST(Connection, DetectsChangedTables) {
    TestWorkspace test;
    auto db = test.lock();
    Connection other{test.file(), Connection::read_write};
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"a row", [&] { db->run("INSERT INTO staged VALUES('a','b',x'00')"); }},
        {"all rows", [&] { db->run("DELETE FROM staged"); }},
        {"another connection", [&] { other.run("INSERT INTO staged VALUES('a','b',x'00')"); }},
        {"what was taken back",
         [&] {
             const Savepoint undone{*db, "test"};
             db->run("DELETE FROM staged");
         }},
    };
    std::uint64_t version = db->version("staged");
    const std::uint64_t unconcerned = db->version("agents");
    for (const auto& [what, change] : changes) {
        change();
        EXPECT_NE(db->version("staged"), version) << what;
        version = db->version("staged");
        EXPECT_EQ(db->version("staged"), version);
    }
    EXPECT_EQ(db->version("agents") & 0xffff, unconcerned & 0xffff);
    EXPECT_TRUE(db->query("SELECT 1 FROM staged").next());

    db->run_script("CREATE TABLE main.extra(a); DROP TABLE main.extra");
    EXPECT_THROW(db->run("SELECT 1 FROM extra"), Failure);
}

// SQLite opens a write-protected file without an error.
TEST(Connection, RefusesAWriteProtectedFile) {
    const TestFolder folder;
    const auto file = folder.path / "a.sqlite3";
    Connection{file, Connection::read_write}.run_script("PRAGMA journal_mode=WAL; CREATE TABLE a(b)");
    const UnprivilegedUser user{folder.path};
    std::filesystem::permissions(file, std::filesystem::perms::owner_read);
    EXPECT_EQ(failure_of([&] {
                  Connection{file, Connection::read_write};
              }),
              "The workspace file cannot be written; nothing was changed");
    Connection{file, Connection::read_only}.run_script("SELECT * FROM a");

    std::filesystem::permissions(file, std::filesystem::perms::owner_write,
                                 std::filesystem::perm_options::add);
    Connection{file, Connection::read_write}.run_script("INSERT INTO a VALUES(1)");
}

TEST(Connection, RollsBackWhatWasNotReleased) {
    TestWorkspace test;
    auto db = test.lock();
    Savepoint outer{*db, "outer"};
    db->run("INSERT INTO staged VALUES('outer','',x'00')");
    try {
        const Savepoint inner{*db, "inner"};
        db->run("INSERT INTO staged VALUES('inner','',x'00')");
        db->run("INSERT INTO staged VALUES('outer','',x'00')");  // a duplicate id
        FAIL();
    } catch (const Failure& failure) {
        EXPECT_STREQ(failure.what(), database_failure);
    }
    outer.release();
    Rows rows = db->query("SELECT job_id FROM staged");
    ASSERT_TRUE(rows.next());
    EXPECT_EQ(rows.text(0), "outer");
    EXPECT_FALSE(rows.next());
    EXPECT_FALSE(rows.next());
}

TEST(Workspace, IsCheckedAfterARollbackThatFailed) {
    TestWorkspace test;
    {
        auto db = test.lock();
        db->run("BEGIN");
        db->run("INSERT INTO staged VALUES('a','',x'00')");
        db->needs_recovery = true;
    }
    auto db = test.lock();
    EXPECT_FALSE(db->needs_recovery);
    EXPECT_FALSE(db->query("SELECT 1 FROM staged").next());
}

}  // namespace
