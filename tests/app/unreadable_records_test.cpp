#include <gmock/gmock.h>
#include <set>

#include "../store/test_workspace.h"
#include "app/headless.h"
#include "base/parallel.h"
#include "store/chats/conversations.h"
#include "store/record_index.h"
#include "store/records.h"
#include "store/schema.h"

// A damaged record must not block access to the others.
namespace {

namespace fs = std::filesystem;
using store::Connection;
using store::Table;

// Saves records for every step of a start.
void fill(Connection& db) {
    const std::pair<Table, Json> records[] = {
        {Table::accounts, {{"id", "local"}, {"method", "ollama"}}},
        {Table::accounts, {{"id", "ollama-local"}}},
        {Table::agents, {{"id", "ada"}, {"accountId", "local"}}},
        {Table::agents, {{"id", "bob"}, {"accountId", "local"}}},
        {Table::projects, {{"id", "garden"}, {"name", "Garden"}}},
        {Table::memory, {{"id", "note"}, {"text", "Roses"}}},
        {Table::attachments, {{"id", "book"}, {"kind", "document"}, {"passages", {"Roses"}}}},
        {Table::import_jobs, {{"id", "import"}, {"status", "committing"}}},
        {Table::tasks, {{"id", "cut-off"}, {"status", "running"}, {"changesUnknown", true}}},
        {Table::tasks, {{"id", "waiting"}, {"status", "waiting-approval"}}},
        {Table::tasks, {{"id", "old"}, {"status", "completed"}}},
        {Table::approvals, {{"id", "waiting"}}},
        {Table::agent_runs, {{"id", "old"}, {"status", "completed"}}},
        {Table::settings, {{"id", "ui-language"}, {"language", "cs"}}},
        {Table::settings, {{"id", "app-lock"}, {"enabled", false}}},
        {Table::settings, {{"id", "agent-requests:cut-off"}, {"kind", "agent-requests"}}},
        {Table::settings, {{"id", "schedule:daily"}, {"kind", "schedule"}, {"dispatchId", "x"}}},
        {Table::settings, {{"id", "team-run:1"}, {"kind", "team-run"}, {"status", "running"}}},
        {Table::settings,
         {{"id", "workflow-run:1"},
          {"kind", "workflow-run"},
          {"status", "running"},
          {"taskIds", {"waiting"}}}},
    };
    for (const auto& [table, record] : records)
        save_record(db, table, record);
    for (const char* const id : {"one", "two"}) {
        db.run("INSERT INTO conversations VALUES(?1,'','',?2)", id,
               store::Blob{store::seal_payload({{"title", "Imported session"}})});
        db.run("INSERT INTO messages VALUES(?1,?1,0,?2)", id,
               store::Blob{store::seal_payload({{"role", "user"}, {"text", "Hello"}})});
        db.run("INSERT INTO organization VALUES(?1,?2)", id,
               store::Blob{store::seal_payload({{"tags", {}}})});
    }
    db.run("INSERT INTO source_records VALUES('hash','one',?1)",
           store::Blob{store::seal_payload({{"a", 1}})});
    for (const char* const done :
         {"migration:sessions-retitled", "placeholder-accounts-dropped", "migration:work-copies-doubted"})
        delete_record(db, Table::settings, done);
}

struct RecordLocation {
    std::string table;
    std::int64_t row;
};

std::vector<RecordLocation> all_records(const fs::path& file) {
    Connection db{file, Connection::read_only};
    std::vector<RecordLocation> locations;
    for (const std::string& table : store::workspace_tables()) {
        store::Rows rows = db.query("SELECT rowid FROM " + table);
        while (rows.next())
            locations.push_back({table, rows.integer(0)});
    }
    return locations;
}

// Returns the state of each record after a start, except for requests of agents, which are carried out in the
// background.
std::set<std::string> outcome(const fs::path& file) {
    const auto db = store::open_read_only(file);
    std::set<std::string> found;
    for (int i = 0; i < store::table_count; ++i) {
        const auto table = static_cast<Table>(i);
        for (const store::Record& record : load_records(*db, table)) {
            if (base::text_equals(*record, "kind", "agent-requests")) continue;
            found.insert(std::string{name_of(table)}.append(" ").append(base::text(*record, "id")) + ' ' +
                         Json{base::member(*record, "status"), base::member(*record, "dispatchId")}.dump());
        }
    }
    const auto conversations = readable_conversations(*db).conversations;
    for (const auto& chat : *conversations)
        found.insert("chat " + chat->id + ' ' + std::string{base::text(*chat->header, "title")});
    return found;
}

std::vector<std::string> missing_in(const std::set<std::string>& one, const std::set<std::string>& other) {
    std::vector<std::string> missing;
    std::ranges::set_difference(other, one, std::back_inserter(missing));
    return missing;
}

// A home folder with this workspace and the key to it.
struct Home : TestFolder {
    explicit Home(const fs::path& workspace) {
        base::make_private_folder(path / ".config/tavrel");
        fs::copy(fs::path{std::getenv("HOME")} / ".config/tavrel/seal.key", path / ".config/tavrel");
        base::make_private_folder(file.parent_path());
        fs::copy(workspace, file);
    }
    // Starts and ends the program. Returns the first data that the page gets.
    Json start(const std::function<void(HeadlessApp& tavrel)>& use = [](HeadlessApp&) {}) const {
        HeadlessApp tavrel{{.home = path, .environment = {}, .arguments = {}}};
        EXPECT_EQ(tavrel.call("startup_database_status")["error"], nullptr);
        Json data = tavrel.call("workspace_call", {{"action", "bootstrap"}, {"payload", {{"short", ""}}}});
        use(tavrel);
        EXPECT_EQ(tavrel.finish(), 0);
        return data;
    }
    const fs::path file = path / "data/com.quarnworkspace.desktop/workspace.sqlite3";
};

class UnreadableRecords : public testing::Test {
  protected:
    UnreadableRecords() {
        fill(*test.lock());
        test.workspace.reset();
    }
    TestWorkspace test;
};

// Returns the entries of outcome() that may differ if this record is damaged.
std::vector<std::string> expected_losses(const RecordLocation& damaged, const std::string& id) {
    if (damaged.table == "tasks" && id == "waiting") return {"tasks waiting", "settings workflow-run:1"};
    if (damaged.table == "conversations" || damaged.table == "organization" || damaged.table == "messages")
        return {"chat " + id};
    return {damaged.table + ' ' + id};
}

TEST_F(UnreadableRecords, AreSkippedReportedAndPreserved) {
    constexpr std::string_view shown[] = {"accounts", "projects",    "agents", "memory",
                                          "settings", "import_jobs", "tasks"};
    const Home intact{test.file()};
    EXPECT_EQ(intact.start()["unreadable"], Json::array());
    const std::set<std::string> expected = outcome(intact.file);
    const std::vector<RecordLocation> locations = all_records(test.file());
    base::in_parallel(locations.size(), [&](std::size_t i) {
        const auto& [table, row] = locations[i];
        const Home home{test.file()};
        std::string id;
        {
            Connection db{home.file, Connection::read_write};
            db.run("UPDATE " + table + " SET payload=?2 WHERE rowid=?1", row, store::Blob{"damaged"});
            store::Rows rows = db.query("SELECT * FROM " + table + " WHERE rowid=?1", row);
            if (rows.next()) id = rows.text_copy(0);
        }
        const std::size_t reported = home.start()["unreadable"].size();
        // Damage in these tables is found soon after the start, when posts are read or texts are indexed.
        constexpr std::string_view later[] = {"attachments", "conversations", "organization", "messages"};
        if (std::ranges::count(later, table) == 0) {
            EXPECT_EQ(reported, std::ranges::count(shown, table)) << table << ' ' << id;
        }
        Connection db{home.file, Connection::read_only};
        store::Rows stored = db.query("SELECT payload FROM " + table + " WHERE rowid=?1", row);
        EXPECT_TRUE(stored.next() && stored.text(0) == "damaged") << table << ' ' << id;

        const std::vector<std::string> lost = expected_losses(locations[i], id);
        for (const std::string& record : missing_in(outcome(home.file), expected)) {
            EXPECT_TRUE(std::ranges::any_of(
                lost, [&](const std::string& one) { return record.starts_with(one + ' '); }))
                << record << " without " << table << ' ' << id;
        }
    });
}

TEST_F(UnreadableRecords, AreRestoredFromABackupAfterARestart) {
    const Home home{test.file()};
    home.start([](HeadlessApp& tavrel) {
        tavrel.call("workspace_call", {{"action", "backup"}, {"payload", Json::object()}});
    });
    const std::set<std::string> before = outcome(home.file);
    Connection{home.file, Connection::read_write}.run("UPDATE agents SET payload='damaged' WHERE id='ada'");
    home.start([](HeadlessApp& tavrel) {
        const Json report = tavrel.call("db_health", {{"action", "repair"}, {"salvage", true}});
        EXPECT_EQ(report["fromBackup"], 1);
        EXPECT_EQ(report["missing"], 0);
        tavrel.call("db_health", {{"action", "restart"}});
    });
    EXPECT_EQ(home.start()["unreadable"], Json::array());
    std::set<std::string> repaired = outcome(home.file);
    EXPECT_EQ(repaired.erase("settings repair-report [null,null]"), 1) << "the report for the user";
    EXPECT_EQ(repaired, before);
}

}  // namespace
