#include "store/workspace.h"

#include <chrono>
#include <thread>

#include "base/failure.h"
#include "platform/seal.h"
#include "store/chats/search.h"
#include "store/imports/steps.h"
#include "store/record_index.h"
#include "store/schema.h"
#include "store/unreadable_records.h"

namespace store {

namespace {

// Retries: if two processes create the file at once, SQLite returns an error here instead of waiting.
void enable_write_ahead_log(Connection& db) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds{10};
    while (true) {
        try {
            return db.run_script("PRAGMA journal_mode=WAL");
        } catch (const Failure&) {
            if (sqlite3_errcode(db.handle()) != SQLITE_BUSY || std::chrono::steady_clock::now() > end) throw;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds{5});
    }
}

// If no record opens, the key is lost. That is an error, not a reason to omit every record.
void require_key(Connection& db) {
    if (!list_unreadable(db).empty() && !db.query("SELECT 1 FROM temp.record_index").next())
        throw Failure{platform::sealing_failure};
}

std::unique_ptr<Connection> open(const std::filesystem::path& file, const std::function<void()>& may_write) {
    auto db = std::make_unique<Connection>(file, Connection::read_write);
    db->keep_log_on_close(true);
    const std::int64_t version = schema_version(*db);
    if (version > newest_schema)
        throw Failure{"Workspace database is newer than this app; downgrade refused"};
    open_record_index(*db);
    if (version != 0) {
        // The longest part of a start. It only reads, so it runs before may_write().
        fill_record_index(*db, Table::tasks);
        fill_record_index(*db, Table::settings);
        require_key(*db);
    }
    may_write();
    if (version == 0) enable_incremental_vacuum(*db);
    enable_write_ahead_log(*db);
    db->run_script("PRAGMA journal_size_limit=67108864; PRAGMA foreign_keys=ON; PRAGMA secure_delete=ON;");
    if (version == 0) {
        Savepoint savepoint{*db, "schema"};
        if (schema_version(*db) == 0) complete_schema(*db);  // otherwise another process was faster
        savepoint.release();
    }
    open_search_index(*db);
    return db;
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

Workspace::Workspace(const std::filesystem::path& file, const std::vector<StartupStep>& other_steps,
                     const std::function<void()>& may_write)
    : file_(file),
      first_process_lock_(base::or_fail(
          database_failure, [&] { return platform::FileLock::try_acquire(file.native() + "-open"); })),
      connection_(open(file, may_write)),
      checkpointer_(std::make_unique<Checkpointer>(*connection_, mutex_)) {
    if (first_process_lock_) {
        for (const StartupStep step : startup_steps())
            step(*connection_);
        for (const StartupStep step : other_steps)
            step(*connection_);
    }
    connection_->keep_log_on_close(false);
    if (!connection_->cached<AbandonedImports>().jobs.empty())
        import_cleanup_ =
            std::jthread{[this](const std::stop_token& stop) { remove_leftover_imports(stop); }};
}

void Workspace::remove_leftover_imports(const std::stop_token& stop) {
    const std::lock_guard import_lock{import_mutex_};
    try {
        clear_abandoned_imports(*this, stop);
    } catch (const Failure&) {
        // The next import or start tries again.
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

}  // namespace store
