#include "store/online_copy.h"

#include <chrono>
#include <fcntl.h>
#include <thread>
#include <unistd.h>

#include "base/failure.h"
#include "base/open_files.h"
#include "store/disk_space.h"
#include "store/workspace.h"

namespace store {

namespace {

// A read transaction. Without it, the copy would start again whenever another connection writes.
class ReadTransaction {
  public:
    explicit ReadTransaction(Connection& db) : db_(db) {
        db_.run("BEGIN");
        db_.run("SELECT count(*) FROM main.sqlite_schema");
    }
    ~ReadTransaction() { sqlite3_exec(db_.handle(), "ROLLBACK", nullptr, nullptr, nullptr); }
    ReadTransaction(const ReadTransaction&) = delete;

  private:
    Connection& db_;
};

// Drops triggers and views. A workspace has none, and a copy with them could not be restored.
void drop_triggers_and_views(Connection& db) {
    std::string script;
    Rows rows = db.query(
        "SELECT format('DROP %s \"%w\";',type,name) FROM sqlite_schema WHERE type IN('trigger','view')");
    while (rows.next())
        script += rows.text(0);
    if (!script.empty()) db.run_script(script.c_str());
}

void remove_unfinished_imports(Connection& db) {
    if (!has_schema(db) || !db.query("SELECT 1 FROM staged").next()) return;
    db.run_script(R"(
        DELETE FROM messages WHERE conversation_id NOT IN (SELECT id FROM conversations);
        DELETE FROM source_records WHERE conversation_id NOT IN (SELECT id FROM conversations);
        DELETE FROM staged;)");
    vacuum(db);
}

// Deleting it before the last step undoes the copy.
using Copy = std::unique_ptr<sqlite3_backup, int (*)(sqlite3_backup*)>;

Copy begin_copy(Connection& from, Connection& to) {
    Copy copy{sqlite3_backup_init(to.handle(), "main", from.handle(), "main"), &sqlite3_backup_finish};
    if (!copy) throw Failure{database_failure, database_error_kind};
    return copy;
}

void copy_in_steps(sqlite3_backup& copy, const std::function<void()>& before_step) {
    constexpr int pages = 256;
    constexpr auto pause = std::chrono::milliseconds{1};
    while (true) {
        before_step();
        const int result = sqlite3_backup_step(&copy, pages);
        if (result == SQLITE_DONE) return;
        if (result != SQLITE_OK && result != SQLITE_BUSY && result != SQLITE_LOCKED)
            throw Failure{database_failure, database_error_kind};
        std::this_thread::sleep_for(pause);
    }
}

template <class Work>
auto or_fail(const char* error_message, Work&& work) {
    return error_message ? base::or_fail(error_message, work) : work();
}

}  // namespace

void copy_contents(Connection& from, Connection& to, const std::function<void()>& before_step,
                   const CopyErrorMessages& messages) {
    const auto transaction = or_fail(messages.begin, [&] { return std::make_unique<ReadTransaction>(from); });
    const Copy copy = or_fail(messages.begin, [&] { return begin_copy(from, to); });
    or_fail(messages.copy, [&] { copy_in_steps(*copy, before_step); });
}

void copy_workspace(const std::filesystem::path& file, const std::filesystem::path& copy,
                    const std::function<void()>& before_step, const CopyErrorMessages& messages) {
    base::Descriptor disk;
    {
        Connection target = or_fail(messages.open, [&] { return Connection{copy, Connection::read_write}; });
        disk.reset(::open(copy.c_str(), O_RDONLY | O_CLOEXEC));  // closed last, as that drops SQLite's locks
        // No journal and no syncing: the caller deletes an unfinished copy.
        or_fail(messages.open, [&] { target.run_script("PRAGMA synchronous=OFF; PRAGMA journal_mode=OFF"); });
        Connection source = or_fail(messages.begin, [&] { return Connection{file, Connection::read_only}; });
        const auto before_copy_step = [&] {
            before_step();
            base::start_writeback(disk.get());
        };
        copy_contents(source, target, before_copy_step, messages);
        or_fail(messages.finish, [&] {
            // The copy is in write-ahead log mode, in which all deletions would pass through the log.
            target.run_script("PRAGMA journal_mode=DELETE; PRAGMA journal_mode=OFF");
            drop_triggers_and_views(target);
            remove_unfinished_imports(target);
        });
    }
    or_fail(messages.finish, [&] {
        if (!disk || ::fsync(disk.get()) != 0) throw Failure{database_failure, database_error_kind};
    });
}

void copy_workspace(const std::filesystem::path& file, const std::filesystem::path& copy) {
    copy_workspace(file, copy, [] {}, {});
}

}  // namespace store
