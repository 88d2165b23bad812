#include "store/health/repair.h"

#include <fmt/format.h>
#include <fstream>
#include <gmock/gmock.h>

#include "../unprivileged_user.h"
#include "failure_of.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/damage.h"
#include "store/deletion.h"
#include "store/health/automatic_backups.h"
#include "store/health/backup_preview.h"
#include "store/health/copies.h"
#include "store/health/database_files.h"
#include "store/health/profile_files.h"
#include "store/health/recovery.h"
#include "store/health/startup_check.h"
#include "store/records.h"
#include "store/settings_rows.h"
#include "test_workspace.h"

using namespace store;
namespace fs = std::filesystem;

namespace {

constexpr int tasks = 1500;
constexpr const char* is_damaged =
    "The workspace failed its startup integrity check; original data was not reset";

void write_at(const fs::path& file, std::uintmax_t offset, const std::string& bytes) {
    std::fstream opened{file, std::ios::in | std::ios::out | std::ios::binary};
    opened.seekp(static_cast<std::streamoff>(offset));
    opened << bytes;
}

void alter_schema(const fs::path& file, const std::string& from, const std::string& to) {
    write_at(file, base::read_file(file, 1 << 28).find(from), to);
}

// Changes one byte inside a sealed record, which SQLite's own checks don't notice.
void alter_record(const fs::path& file, const std::string& table) {
    std::string sealed;
    {
        Connection db{file, Connection::read_only};
        Rows rows = db.query("SELECT payload FROM " + table + " ORDER BY rowid LIMIT 1");
        rows.next();
        sealed = rows.text_copy(0);
    }
    const std::size_t offset = base::read_file(file, 1 << 28).find(sealed.substr(0, 60)) + 30;
    write_at(file, offset, std::string{static_cast<char>(sealed[30] ^ 1)});
}

void run_sql(const fs::path& file, const char* sql) {
    Connection{file, Connection::read_write}.run_script(sql);
}

// A closed profile with tasks and a conversation. With `has_copy`, there is a copy from before half of the
// tasks were added.
struct DamagedProfile {
    explicit DamagedProfile(bool has_copy = true) {
        add(0, tasks / 2);
        conversation = create_chat("first words");
        if (has_copy) health::make_manual_copy(test.file());
        add(tasks / 2, tasks);
        test.workspace.reset();
    }
    std::string create_chat(const char* text) {
        const auto db = test.lock();
        save_record(*db, Table::accounts, {{"id", "account"}, {"provider", "anthropic"}});
        const std::string id = create_conversation(*db, "account", "", "");
        append_message(*db, id, "user", text, nullptr);
        return id;
    }
    void add(int first, int last) {
        const auto db = test.lock();
        Savepoint savepoint{*db, "add"};
        for (int i = first; i < last; ++i)
            save_record(*db, Table::tasks,
                        {{"id", "task-" + std::to_string(i)}, {"text", std::string(700, 'x')}});
        savepoint.release();
    }
    // Returns the number of tasks that a start finds, or the error message.
    std::string start() const {
        return failure_of([&] {
            const auto workspace = health::open_workspace(profile);
            throw Failure{std::to_string(find_ids(*workspace->lock(), Table::tasks, {}).size())};
        });
    }

    std::string conversation;
    TestWorkspace test;
    fs::path profile = test.folder.path;
    fs::path file = test.file();
};

std::uintmax_t middle(const fs::path& file) {
    return fs::file_size(file) / 2;
}

TEST(Repair, RecoversFromEveryKindOfDamage) {
    struct Case {
        const char* name;
        std::function<void(const fs::path& file)> damage;
        std::string start;  // error message of a start
        // Error message of a repair that refuses to lose records, empty if it succeeds.
        std::string repair;
        // Tasks that may be missing after a repair that leaves out unreadable records.
        int max_missing;
    };
    const std::string noise(60'000, '\x5a');
    const std::string refusal = "Cannot fully read tasks; automatic repair stopped to avoid losing records";
    const Case cases[] = {
        {"middle", [&](const fs::path& f) { write_at(f, middle(f), noise); }, is_damaged, refusal, 120},
        {"the beginning", [&](const fs::path& f) { write_at(f, 0, std::string(100, 'x')); },
         "Cannot check the database", "Cannot read the database version", 0},
        {"the first page", [&](const fs::path& f) { write_at(f, 0, std::string(4096, 'x')); },
         "Cannot check the database", "Cannot read the database version", 0},
        {"the first page of an earlier workspace",
         [&](const fs::path& f) {
             run_sql(f, "PRAGMA auto_vacuum=NONE; VACUUM");
             write_at(f, 0, std::string(4096, 'x'));
         },
         "Cannot check the database", "Cannot read the database version", 0},
        {"a sign of the layout", [](const fs::path& f) { alter_schema(f, "tasks(id", "tasks{id"); },
         "Cannot check the database", "Cannot read the database layout", 0},
        {"a column's name",
         [](const fs::path& f) {
             alter_schema(f, "tasks(id TEXT PRIMARY KEY,payload", "tasks(id TEXT PRIMARY KEY,qayload");
         },
         database_failure, "Cannot fully read the database columns", 0},
        {"cut in half", [&](const fs::path& f) { fs::resize_file(f, middle(f)); },
         "Cannot check the database", "Cannot read the database version", tasks / 2},
        {"cut within a page", [&](const fs::path& f) { fs::resize_file(f, fs::file_size(f) - 100); },
         std::to_string(tasks), refusal, 8},
        {"a record", [](const fs::path& f) { alter_record(f, "tasks"); }, std::to_string(tasks), "", 0},
        {"a table gone", [](const fs::path& f) { run_sql(f, "DROP TABLE staged"); }, is_damaged, "", 0},
        {"tasks gone", [](const fs::path& f) { run_sql(f, "DROP TABLE tasks"); }, is_damaged, "", tasks / 2},
        {"a trigger",
         [](const fs::path& f) {
             run_sql(f, "CREATE TRIGGER t AFTER INSERT ON settings BEGIN DELETE FROM tasks; END");
         },
         std::to_string(tasks), "", 0},
    };
    for (const Case& damage : cases) {
        SCOPED_TRACE(damage.name);
        const DamagedProfile profile;
        damage.damage(profile.file);
        EXPECT_EQ(profile.start(), damage.start);
        Json report;
        const std::string refused = failure_of(
            [&] { report = health::repair_workspace(profile.profile, health::OnUnreadable::fail); });
        EXPECT_EQ(refused, damage.repair);
        if (!refused.empty()) report = health::repair_workspace(profile.profile, health::OnUnreadable::skip);
        const std::string found = profile.start();
        EXPECT_GE(std::atoi(found.c_str()), tasks - damage.max_missing) << found;
        const bool claims_complete = report["missing"] == 0 && !report["mayLackMore"];
        EXPECT_TRUE(!claims_complete || damage.max_missing == 0 || found == std::to_string(tasks)) << found;
    }
}

TEST(Repair, RestoresDamagedRecordsFromBackups) {
    const DamagedProfile profile;
    alter_record(profile.file, "messages");
    alter_record(profile.file, "conversations");
    const Json report = health::repair_workspace(profile.profile, health::OnUnreadable::fail);
    EXPECT_EQ(report["fromBackup"], 2);
    EXPECT_EQ(report["missing"], 0);
    EXPECT_EQ(profile.start(), std::to_string(tasks));
    Connection db{profile.file, Connection::read_only};
    EXPECT_EQ(load_messages(db, profile.conversation)["messages"][0]["text"], "first words");
}

// A copy's version of an unreadable record can be outdated, so a restored record must not give access or
// start anything.
TEST(Repair, RestoresNeitherAccessNorRunningWork) {
    const std::tuple<Table, Json, Json> cases[] = {
        {Table::settings, {{"id", "mobile-devices"}, {"devices", {"lost"}}}, nullptr},
        {Table::settings, {{"id", "mobile-access"}, {"enabled", true}}, {{"enabled", false}}},
        {Table::settings, {{"id", "publish-channel:x"}, {"enabled", true}}, {{"enabled", false}}},
        {Table::settings, {{"id", "schedule:daily"}, {"retryDate", "then"}}, {{"dispatchId", nullptr}}},
        {Table::settings, {{"id", "schedule-proposal:1"}, {"status", "pending"}}, {{"status", "cancelled"}}},
        {Table::settings, {{"id", "workflow-run:1"}, {"status", "waiting"}}, {{"status", "interrupted"}}},
        {Table::tasks, {{"id", "refused"}, {"status", "waiting-approval"}}, {{"status", "interrupted"}}},
        {Table::tasks, {{"id", "done"}, {"status", "completed"}}, {{"status", "completed"}}},
        {Table::attachments,
         {{"id", "letter"}, {"kind", "post"}, {"status", "approved"}},
         {{"status", "draft"}, {"mayBeOut", true}}},
        {Table::attachments,
         {{"id", "draft"}, {"kind", "post"}, {"status", "draft"}},
         {{"status", "draft"}, {"mayBeOut", true}}},
        {Table::agents, {{"id", "ada"}, {"name", "Ada"}, {"avatar", "own"}}, {{"name", "Ada"}}},
    };
    DamagedProfile profile{false};
    profile.test.reopen();
    for (const auto& [table, record, _] : cases)
        save_record(*profile.test.lock(), table, record);
    health::make_manual_copy(profile.file);
    profile.test.workspace.reset();
    for (const auto& [table, record, _] : cases)
        Connection{profile.file, Connection::read_write}.run(
            std::string{"UPDATE "} + name_of(table) + " SET payload='x' WHERE id=?1",
            base::text(record, "id"));

    const Json report = health::repair_workspace(profile.profile, health::OnUnreadable::fail);
    EXPECT_EQ(report["missing"], 1)
        << "the paired phones of a backup may be outdated, so they are not restored";
    EXPECT_EQ(report["agentsFromBackup"], Json{"Ada"});
    const auto workspace = health::open_workspace(profile.profile);
    for (const auto& [table, record, expected] : cases) {
        const Record now = load_record(*workspace->lock(), table, base::text(record, "id"));
        ASSERT_EQ(now == nullptr, expected.is_null()) << record;
        for (const auto& [member, value] : expected.items())
            EXPECT_EQ(base::member(*now, member.c_str()), value) << *now;
    }
    const Record stored_report = load_record(*workspace->lock(), Table::settings, repair_report);
    EXPECT_EQ(base::member(*stored_report, "agentsFromBackup"), Json{"Ada"});
}

TEST(Repair, CreatesAConversationForOrphanedMessages) {
    const DamagedProfile profile{false};
    alter_record(profile.file, "conversations");
    EXPECT_THAT(failure_of([&] { health::repair_workspace(profile.profile, health::OnUnreadable::fail); }),
                testing::HasSubstr("Cannot fully read conversations"));
    EXPECT_EQ(health::repair_workspace(profile.profile, health::OnUnreadable::skip)["missing"], 1);
    EXPECT_EQ(profile.start(), std::to_string(tasks));
    Connection db{profile.file, Connection::read_only};
    EXPECT_EQ((*load_header(db, profile.conversation))["title"], "first words");
    EXPECT_FALSE(db.query("PRAGMA foreign_key_check").next());
}

std::int64_t first_page_of(const fs::path& file, const std::string& name) {
    Connection db{file, Connection::read_only};
    Rows rows = db.query("SELECT rootpage FROM sqlite_schema WHERE name=?1", name);
    return rows.next() ? rows.integer(0) : 0;
}

TEST(Repair, RestoresNoRecordsOfDeletedChats) {
    DamagedProfile profile{false};
    profile.test.reopen();
    const std::string deleted = profile.create_chat("a secret");
    save_record(*profile.test.lock(), Table::tasks, {{"id", "run"}, {"conversationId", deleted}});
    health::make_manual_copy(profile.file);
    std::ignore = delete_conversation(*profile.test.lock(), deleted);
    profile.test.workspace.reset();
    for (const char* const table : {"messages", "tasks"}) {
        for (const std::string& part : {std::string{table}, fmt::format("sqlite_autoindex_{}_1", table)}) {
            const std::int64_t page = first_page_of(profile.file, part);
            write_at(profile.file, static_cast<std::uintmax_t>(page - 1) * 4096, std::string(4096, 'x'));
        }
    }
    const Json report = health::repair_workspace(profile.profile, health::OnUnreadable::skip);
    EXPECT_EQ(report["missing"], 0);
    EXPECT_EQ(profile.start(), std::to_string(tasks));
    Connection db{profile.file, Connection::read_only};
    EXPECT_FALSE(conversation_exists(db, deleted));
    EXPECT_EQ(load_messages(db, profile.conversation)["messages"][0]["text"], "first words");
}

// Changes rows of a table without updating the index of its ids.
void change_without_index(const fs::path& file, const std::string& table, const std::string& sql) {
    const std::string index = "'sqlite_autoindex_" + table + "_1'";
    const std::int64_t root = first_page_of(file, "sqlite_autoindex_" + table + "_1");
    const std::string of_table = " WHERE name='" + table + "';";
    run_sql(file, ("PRAGMA writable_schema=ON; UPDATE sqlite_schema SET sql=replace(sql,' PRIMARY KEY','')" +
                   of_table + "DELETE FROM sqlite_schema WHERE name=" + index)
                      .c_str());
    run_sql(file, sql.c_str());
    run_sql(file, ("PRAGMA writable_schema=ON; UPDATE sqlite_schema SET sql=replace(sql,'id TEXT','id TEXT "
                   "PRIMARY KEY')" +
                   of_table + "INSERT INTO sqlite_schema VALUES('index'," + index + ",'" + table + "'," +
                   std::to_string(root) + ",NULL)")
                      .c_str());
}

TEST(Repair, MovesMisplacedRowsToTheirTables) {
    DamagedProfile profile;
    profile.test.reopen();
    save_record(*profile.test.lock(), Table::projects, {{"id", "garden"}});
    save_record(*profile.test.lock(), Table::models, {{"id", "house"}});
    save_record(*profile.test.lock(), Table::agent_runs, {{"id", "run"}});
    profile.test.workspace.reset();
    // Rows in a wrong table: a project that is missing in its own table, a model that is still there, and a
    // run. The run stays, because a run and its task share an id.
    change_without_index(profile.file, "agents", "INSERT INTO agents SELECT * FROM projects");
    change_without_index(profile.file, "projects", "DELETE FROM projects");
    change_without_index(profile.file, "providers", "INSERT INTO providers SELECT * FROM models");
    change_without_index(profile.file, "tasks", "INSERT INTO tasks SELECT * FROM agent_runs");
    const Json report = health::repair_workspace(profile.profile, health::OnUnreadable::fail);
    EXPECT_EQ(report["moved"], 1);
    EXPECT_EQ(report["dropped"], 1);
    EXPECT_EQ(profile.start(), std::to_string(tasks + 1));
    Connection db{profile.file, Connection::read_only};
    EXPECT_TRUE(load_record(db, Table::projects, "garden"));
    EXPECT_FALSE(load_record(db, Table::agents, "garden"));
    EXPECT_FALSE(load_record(db, Table::providers, "house"));
}

// Newer versions of SQLite detect the error at every start, older ones only when a record is saved.
TEST(Repair, IsOfferedForAnInconsistentIndex) {
    DamagedProfile profile;
    profile.test.reopen();
    save_record(*profile.test.lock(), Table::projects, {{"id", "garden"}});
    profile.test.workspace.reset();
    change_without_index(profile.file, "projects", "DELETE FROM projects");
    if (profile.start() == std::to_string(tasks)) {
        profile.test.reopen();
        EXPECT_EQ(failure_of([&] {
                      save_record(*profile.test.lock(), Table::projects, {{"id", "garden"}});
                  }),
                  database_failure);
        profile.test.workspace.reset();
    }
    EXPECT_EQ(profile.start(), is_damaged);
    health::repair_workspace(profile.profile, health::OnUnreadable::fail);
    EXPECT_EQ(profile.start(), std::to_string(tasks));
    profile.test.reopen();
    save_record(*profile.test.lock(), Table::projects, {{"id", "garden"}});
}

TEST(Copies, ReportADamagedWorkspace) {
    DamagedProfile profile;
    profile.test.reopen();
    write_at(profile.file, middle(profile.file), std::string(60'000, 'x'));
    EXPECT_EQ(failure_of([&] { health::make_manual_copy(profile.file); }), damage_failure);
    EXPECT_EQ(failure_of([&] { health::make_due_backup(*profile.test.workspace); }), damage_failure);
}

TEST(Copies, CanBeRepairedIfDamaged) {
    const DamagedProfile profile;
    const std::string name = health::list_backups(profile.profile)[0]["filename"];
    const fs::path copy = profile.profile / "backups" / name;
    alter_record(copy, "tasks");
    EXPECT_EQ(failure_of([&] { health::validate_backup(copy, name); }),
              "Backup cannot be decrypted by this Windows user; current data was not changed");
    const Json report = health::repair_backup(profile.profile, name);
    EXPECT_EQ(report["missing"], 1);
    const std::string repaired = report["filename"];
    EXPECT_EQ(health::validate_backup(profile.profile / "backups" / repaired, repaired)["counts"]["tasks"],
              tasks / 2 - 1);
}

TEST(LatestBackup, IsTheNewestThatCanBeUsed) {
    const DamagedProfile profile;
    const fs::path backups = profile.profile / "backups";
    const std::string intact = health::list_backups(profile.profile)[0]["filename"];
    const auto later = fs::file_time_type::clock::now() + std::chrono::hours{1};
    for (const char* const name : {"workspace-1-noise.sqlite3", "workspace-2-altered.sqlite3"}) {
        fs::copy_file(backups / intact, backups / name);
        fs::last_write_time(backups / name, later);
    }
    write_at(backups / "workspace-1-noise.sqlite3", 0, "noise");
    alter_record(backups / "workspace-2-altered.sqlite3", "tasks");
    fs::last_write_time(backups / "workspace-1-noise.sqlite3", later);
    fs::last_write_time(backups / "workspace-2-altered.sqlite3", later);
    write_at(profile.file, 0, std::string(100, 'x'));
    EXPECT_EQ(health::prepare_latest_backup(profile.profile)["filename"], intact);
    EXPECT_EQ(profile.start(), std::to_string(tasks / 2));
}

TEST(LatestBackup, ReplacesAnEmptyWorkspaceFileAndKeepsItsLog) {
    const DamagedProfile profile;
    fs::resize_file(profile.file, 0);
    base::write_file(profile.file.native() + "-wal", "the last records");
    health::prepare_latest_backup(profile.profile);
    EXPECT_EQ(profile.start(), std::to_string(tasks / 2));
    const auto replaced = health::replaced_databases(profile.profile / "backups");
    ASSERT_EQ(replaced.size(), 1u);
    EXPECT_EQ(base::read_file(replaced[0].path / "workspace.sqlite3-wal", 100), "the last records");
}

TEST(Repair, IsRefusedWhereItCannotHelp) {
    const std::tuple<const char*, std::function<void(const fs::path& file)>, std::string> cases[] = {
        {"foreign",
         [](const fs::path& f) {
             fs::remove(f);
             run_sql(f, "CREATE TABLE notes(a)");
         },
         "workspace.sqlite3 is not a workspace of Tavrel; it was left as it is"},
        {"newer", [](const fs::path& f) { run_sql(f, "PRAGMA user_version=2"); },
         "Workspace database is newer than this app; downgrade refused"},
        {"damaged", [](const fs::path& f) { write_at(f, 0, std::string(100, 'x')); },
         "Cannot check the database"},
    };
    for (const auto& [cause, damage, sentence] : cases) {
        const DamagedProfile profile;
        damage(profile.file);
        const std::string before = base::read_file(profile.file, 1 << 28);
        EXPECT_EQ(profile.start(), sentence);
        EXPECT_EQ(base::read_file(profile.file, 1 << 28), before);
        EXPECT_EQ(health::examine_workspace(profile.profile),
                  (Json{{"cause", cause}, {"repair", cause == std::string{"damaged"}}, {"copies", 1}}));
    }
}

TEST(Repair, IsNotOfferedForAReadOnlyFile) {
    const TestFolder profile;
    const fs::path file = profile.path / "workspace.sqlite3";
    run_sql(file, "CREATE TABLE notes(a)");
    const UnprivilegedUser user{profile.path};
    fs::permissions(file, fs::perms::owner_read);
    EXPECT_EQ(health::examine_workspace(profile.path),
              (Json{{"cause", "read-only"}, {"repair", false}, {"copies", 0}}));
}

}  // namespace
