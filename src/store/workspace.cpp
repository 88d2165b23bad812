#include "store/workspace.h"

#include <chrono>
#include <thread>

#include "base/failure.h"
#include "store/import_steps.h"
#include "store/record_index.h"
#include "store/search.h"

namespace store {

namespace {

constexpr std::int64_t schema_version = 1;

constexpr const char* schema = R"(
    CREATE TABLE providers(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE accounts(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE models(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE agents(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE projects(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE settings(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE memory(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE tasks(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE task_events(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE agent_runs(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE model_usage(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE approvals(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE attachments(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE import_jobs(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE source_imports(id TEXT PRIMARY KEY,payload BLOB NOT NULL);
    CREATE TABLE source_records(hash TEXT PRIMARY KEY,conversation_id TEXT NOT NULL,payload BLOB NOT NULL);
    CREATE TABLE conversations(id TEXT PRIMARY KEY,account_id TEXT NOT NULL,provider TEXT NOT NULL,payload BLOB NOT NULL);
    CREATE TABLE messages(id TEXT PRIMARY KEY,conversation_id TEXT NOT NULL REFERENCES conversations(id),position INTEGER NOT NULL,payload BLOB NOT NULL);
    CREATE TABLE organization(conversation_id TEXT PRIMARY KEY REFERENCES conversations(id),payload BLOB NOT NULL);
    CREATE TABLE staged(job_id TEXT NOT NULL,id TEXT NOT NULL,payload BLOB NOT NULL,PRIMARY KEY(job_id,id));
    CREATE INDEX messages_conversation ON messages(conversation_id,position);
    CREATE INDEX conversation_accounts ON conversations(account_id,provider);
    CREATE INDEX sources_conversation ON source_records(conversation_id);
    PRAGMA user_version=1;)";

std::int64_t version_of(Connection& db) {
    Rows rows = db.query("PRAGMA main.user_version");
    return rows.next() ? rows.integer(0) : 0;
}

// Of two processes that make the file at once SQLite refuses one here instead of letting it wait.
void switch_to_log(Connection& db) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds{10};
    while (true) {
        try {
            return db.script("PRAGMA journal_mode=WAL");
        } catch (const Failure&) {
            if (sqlite3_errcode(db.handle()) != SQLITE_BUSY || std::chrono::steady_clock::now() > end) throw;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds{5});
    }
}

std::unique_ptr<Connection> open(const std::filesystem::path& file, const std::function<void()>& may_write) {
    auto db = std::make_unique<Connection>(file, Connection::read_write);
    db->keep_log_on_close(true);
    const std::int64_t version = version_of(*db);
    if (version > schema_version)
        throw Failure{"Workspace database is newer than this app; downgrade refused"};
    open_record_index(*db);
    if (version != 0) {
        // The longest part of a start, and it only reads.
        fill_record_index(*db, Table::tasks);
        fill_record_index(*db, Table::settings);
    }
    may_write();
    switch_to_log(*db);
    db->script("PRAGMA journal_size_limit=67108864; PRAGMA foreign_keys=ON; PRAGMA secure_delete=ON;");
    if (version == 0) {
        Savepoint savepoint{*db, "schema"};
        if (version_of(*db) == 0) db->script(schema);  // else another process was faster
        savepoint.release();
    }
    open_search_index(*db);
    return db;
}

std::string table_names() {
    Json names = {"source_records", "conversations", "messages", "organization", "staged"};
    for (int i = 0; i < table_count; ++i)
        names.push_back(name_of(static_cast<Table>(i)));
    return names.dump();
}

void recover(Connection& db) {
    std::string finding;
    try {
        if (db.in_transaction()) db.run("ROLLBACK");
        Rows rows = db.query("PRAGMA quick_check");
        if (rows.next()) finding = rows.text_copy(0);
    } catch (const Failure&) {
        throw Failure{"Workspace recovery failed; restart and check the database"};
    }
    if (finding != "ok") throw Failure{"Workspace needs an integrity check; no data was reset"};
    db.needs_recovery = false;
}

}  // namespace

Workspace::Workspace(const std::filesystem::path& file, const std::vector<StartupStep>& later,
                     const std::function<void()>& may_write)
    : file_(file),
      first_(base::or_say(database_failure,
                          [&] { return platform::FileLock::try_take(file.native() + "-open"); })),
      connection_(open(file, may_write)),
      log_(std::make_unique<LogUpkeep>(*connection_, mutex_)) {
    if (first_) {
        for (const StartupStep step : startup_steps())
            step(*connection_);
        for (const StartupStep step : later)
            step(*connection_);
    }
    connection_->keep_log_on_close(false);
    if (!connection_->derived<AbandonedImports>().jobs.empty())
        clearing_ = std::jthread{[this](const std::stop_token& stop) { clear_left_imports(stop); }};
}

void Workspace::clear_left_imports(const std::stop_token& stop) {
    const std::lock_guard alone{importing_};
    try {
        clear_abandoned_imports(*this, stop);
    } catch (const Failure&) {
        // The next import, or the next start, tries again.
    }
}

Workspace::Guard::Guard(Workspace& workspace) : workspace_(workspace) {
    workspace.mutex_.lock();
    if (!workspace.connection_->needs_recovery) return;
    try {
        recover(*workspace.connection_);
    } catch (...) {
        workspace.mutex_.unlock();
        throw;
    }
}

Workspace::Guard::~Guard() {
    Connection& db = *workspace_.connection_;
    try {
        if (db.in_transaction()) db.run("ROLLBACK");
    } catch (const Failure&) {
        db.needs_recovery = true;
    }
    workspace_.mutex_.unlock();
}

std::unique_ptr<Connection> open_read_only(const std::filesystem::path& file) {
    auto db = std::make_unique<Connection>(file, Connection::read_only);
    open_record_index(*db);
    return db;
}

void copy_workspace(const std::filesystem::path& file, const std::filesystem::path& copy) {
    open_read_only(file)->run("VACUUM INTO ?1", copy.native());
    Connection db{copy, Connection::read_write};
    if (!has_schema(db) || !db.query("SELECT 1 FROM staged").next()) return;
    db.script(R"(
        PRAGMA synchronous=OFF;
        DELETE FROM messages WHERE conversation_id NOT IN (SELECT id FROM conversations);
        DELETE FROM source_records WHERE conversation_id NOT IN (SELECT id FROM conversations);
        DELETE FROM staged;
        VACUUM;)");
}

bool has_schema(Connection& db) {
    constexpr std::int64_t tables = table_count + 5;
    Rows rows = db.query(
        "SELECT count(*) FROM main.sqlite_schema WHERE type='table' AND name IN(SELECT value FROM "
        "json_each(?1))",
        table_names());
    return rows.next() && rows.integer(0) == tables;
}

}  // namespace store
