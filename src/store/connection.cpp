#include "store/connection.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "store/change_log.h"
#include "store/damage.h"
#include "store/disk_space.h"
#include "store/sealing_vfs.h"

namespace store {

namespace {

constexpr int write_count_bits = 40;  // low bits of a version: the table's own writes; above: everything else

[[noreturn]] void fail() {
    throw Failure{database_failure, database_error_kind};
}

void check(int result) {
    if (result != SQLITE_OK) fail();
}

thread_local std::string damaged_file;
// The only file whose damage is recorded for the next start, since a damaged copy is never used.
constexpr std::string_view workspace_name = "workspace.sqlite3";

void check(int result, const std::filesystem::path& file) {
    if (result == SQLITE_CORRUPT || result == SQLITE_NOTADB) {
        damaged_file = file;
        if (file.filename() == workspace_name) mark_damaged(file);
    }
    check(result);
}

// SQLite gives its side files the permissions of this one. An existing file is not opened, because closing it
// would drop the locks on it.
void make_private_file(const std::filesystem::path& file) {
    const base::Descriptor made{::open(file.c_str(), O_CREAT | O_EXCL | O_RDWR | O_CLOEXEC, 0600)};
}

// Makes the files of the write-ahead log writable. If they were created while the workspace was read-only,
// they have the same permissions, and every save would fail.
void make_log_writable(const std::filesystem::path& file) {
    const auto is_locked = [](const std::string& path) {
        return ::faccessat(AT_FDCWD, path.c_str(), W_OK, AT_EACCESS) != 0 && errno == EACCES;
    };
    if (is_locked(file)) return;
    for (const char* const suffix : {"-wal", "-shm"}) {
        const std::string path = file.native() + suffix;
        if (is_locked(path)) ::chmod(path.c_str(), 0600);
    }
}

}  // namespace

std::string quote_identifier(std::string_view name) {
    return '"' + base::replace_all(std::string{name}, "\"", "\"\"") + '"';
}

std::filesystem::path damage_marker(const std::filesystem::path& file) {
    return file.native() + "-damaged";
}

void mark_damaged(const std::filesystem::path& file) noexcept {
    const base::Descriptor made{::open(damage_marker(file).c_str(), O_CREAT | O_WRONLY | O_CLOEXEC, 0600)};
}

bool has_detected_damage(const std::filesystem::path& file) {
    return std::exchange(damaged_file, {}) == file;
}

Rows::Rows(Rows&& other) noexcept
    : connection_(other.connection_), statement_(other.statement_), ended_(other.ended_) {
    other.statement_ = nullptr;
}

Rows::~Rows() {
    if (statement_) connection_->release_statement(statement_);
}

bool Rows::next() {
    if (ended_) return false;  // SQLite would restart the statement
    const int result = sqlite3_step(statement_);
    if (result == SQLITE_ROW) return true;
    ended_ = true;
    if (result != SQLITE_DONE) check(result, connection_->file());
    return false;
}

std::string_view Rows::text(int column) const {
    const auto* const bytes = static_cast<const char*>(sqlite3_column_blob(statement_, column));
    return {bytes, static_cast<std::size_t>(sqlite3_column_bytes(statement_, column))};
}

Connection::Connection(const std::filesystem::path& file, Mode mode) : file_(file) {
    // Turns off memory statistics: they count every allocation under one global lock, for which readers on
    // several threads would wait.
    [[maybe_unused]] static const int uncounted = sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);
    const int access = mode == read_only ? SQLITE_OPEN_READONLY | SQLITE_OPEN_URI
                                         : SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE;
    if (mode == read_write) {
        make_private_file(file);
        make_log_writable(file);
    }
    const int opened = sqlite3_open_v2(file.c_str(), &handle_, access | SQLITE_OPEN_NOMUTEX, sealing_vfs());
    if (opened != SQLITE_OK || sqlite3_busy_timeout(handle_, 10'000) != SQLITE_OK) {
        sqlite3_close_v2(handle_);
        fail();
    }
    // SQLite opens a write-protected file without an error, and every later save would fail.
    if (mode == read_write && sqlite3_db_readonly(handle_, "main") == 1) {
        sqlite3_close_v2(handle_);
        throw Failure{"The workspace file cannot be written; nothing was changed"};
    }
    // The workspace has no triggers. If another program has added one to the file, it doesn't run.
    sqlite3_db_config(handle_, SQLITE_DBCONFIG_ENABLE_TRIGGER, 0, nullptr);
    sqlite3_db_config(handle_, SQLITE_DBCONFIG_TRUSTED_SCHEMA, 0, nullptr);
    sqlite3_update_hook(
        handle_,
        [](void* self, int, const char* database, const char* table, sqlite3_int64 row) {
            if (std::string_view{database} == "main") static_cast<Connection*>(self)->track_write(table, row);
        },
        this);
    sqlite3_set_authorizer(handle_, authorize, this);
}

// SQLite empties a table at once for DELETE without WHERE and then reports no rows to the update hook.
// SQLITE_IGNORE makes it delete row by row instead. For DROP TABLE it would prevent the deletion.
int Connection::authorize(void* self, int action, const char* table, const char*, const char* database,
                          const char*) {
    std::string& dropped = static_cast<Connection*>(self)->dropped_;
    if (action == SQLITE_DROP_TABLE) dropped = table;
    if (action != SQLITE_DELETE || !database || std::string_view{database} != "main") return SQLITE_OK;
    if (std::string_view{table}.starts_with("sqlite_")) return SQLITE_OK;
    if (table == std::exchange(dropped, {})) return SQLITE_OK;
    return SQLITE_IGNORE;
}

Connection::~Connection() {
    for (const auto& [sql, statements] : idle_) {
        for (sqlite3_stmt* const statement : statements)
            sqlite3_finalize(statement);
    }
    sqlite3_close_v2(handle_);
}

sqlite3_stmt* Connection::acquire_statement(std::string_view sql) {
    const auto found = idle_.find(sql);
    if (found != idle_.end() && !found->second.empty()) {
        sqlite3_stmt* const statement = found->second.back();
        found->second.pop_back();
        return statement;
    }
    sqlite3_stmt* statement = nullptr;
    check(sqlite3_prepare_v3(handle_, sql.data(), static_cast<int>(sql.size()), SQLITE_PREPARE_PERSISTENT,
                             &statement, nullptr),
          file_);
    return statement;
}

void Connection::release_statement(sqlite3_stmt* statement) {
    sqlite3_reset(statement);
    sqlite3_clear_bindings(statement);
    const std::string_view sql = sqlite3_sql(statement);
    const auto found = idle_.find(sql);
    (found != idle_.end() ? found->second : idle_[std::string{sql}]).push_back(statement);
}

void Connection::bind(sqlite3_stmt* statement, int position, std::string_view value) {
    const char* const bytes = value.data() ? value.data() : "";
    check(sqlite3_bind_text64(statement, position, bytes, value.size(), SQLITE_TRANSIENT, SQLITE_UTF8));
}

void Connection::bind(sqlite3_stmt* statement, int position, Blob value) {
    // A null pointer would bind NULL instead of an empty blob.
    const char* const bytes = value.bytes.data() ? value.bytes.data() : "";
    check(sqlite3_bind_blob64(statement, position, bytes, value.bytes.size(), SQLITE_TRANSIENT));
}

void Connection::bind(sqlite3_stmt* statement, int position, std::nullptr_t) {
    check(sqlite3_bind_null(statement, position));
}

void Connection::bind(sqlite3_stmt* statement, int position, std::int64_t value) {
    check(sqlite3_bind_int64(statement, position, value));
}

void Connection::bind(sqlite3_stmt* statement, int position, double value) {
    check(sqlite3_bind_double(statement, position, value));
}

void Connection::run_script(const char* statements) {
    check(sqlite3_exec(handle_, statements, nullptr, nullptr, nullptr), file_);
}

void Connection::keep_log_on_close(bool keep) {
    sqlite3_db_config(handle_, SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE, keep ? 1 : 0, nullptr);
}

void Connection::track_write(std::string_view table, std::int64_t row) {
    const auto found = written_.find(table);
    TableWrites& written = found != written_.end() ? found->second : written_[std::string{table}];
    ++written.count;
    if (written.rows.size() == max_known_rows)
        written.rows.erase(written.rows.begin(), written.rows.begin() + max_known_rows / 2);
    written.rows.push_back(row);
}

std::uint64_t Connection::external_version() {
    Rows rows = query("PRAGMA main.data_version");
    if (rows.next() && rows.integer(0) != data_version_) {
        data_version_ = rows.integer(0);
        const bool is_known = read_logged_changes(
            *this, [&](const LoggedChange& write) { track_write(name_of(write.table), write.row); });
        if (!is_known) ++external_writes_;
    }
    return external_writes_;
}

std::uint64_t Connection::version(std::string_view table) {
    const std::uint64_t others = external_version();  // may call track_write()
    const auto found = written_.find(table);
    return ((others + resets_) << write_count_bits) + (found == written_.end() ? 0 : found->second.count);
}

std::optional<std::vector<std::int64_t>> Connection::rows_written_since(std::string_view table,
                                                                        std::uint64_t version) {
    const std::uint64_t now = this->version(table);
    const TableWrites& written = written_[std::string{table}];
    const std::uint64_t count = now - version;
    if (now >> write_count_bits != version >> write_count_bits || count > written.rows.size())
        return std::nullopt;
    return std::vector<std::int64_t>{written.rows.end() - static_cast<std::ptrdiff_t>(count),
                                     written.rows.end()};
}

void Connection::clear_caches() {
    cached_.clear();
    payloads.clear();
    ++resets_;
    ++external_writes_;  // the record index describes rows of the old contents
}

Savepoint::Savepoint(Connection& connection, const char* name, Scope scope)
    : connection_(connection),
      name_(name),
      outermost_(!connection.in_transaction()),
      changes_before_(sqlite3_total_changes64(connection.handle())) {
    if (!outermost_) {
        connection_.run("SAVEPOINT " + std::string{name_});
    } else {
        connection_.run(scope == file ? "BEGIN IMMEDIATE" : "BEGIN");
    }
}

Savepoint::~Savepoint() {
    if (open_) roll_back();
}

void Savepoint::release() {
    connection_.run(outermost_ ? std::string{"COMMIT"} : "RELEASE " + std::string{name_});
    open_ = false;
}

void Savepoint::roll_back() noexcept {
    // Invalidates caches filled from the tables during the transaction.
    if (sqlite3_total_changes64(connection_.handle()) != changes_before_) ++connection_.resets_;
    // Some failures, such as a full disk, have already rolled the whole transaction back.
    if (!connection_.in_transaction()) return;
    try {
        if (outermost_) {
            connection_.run("ROLLBACK");
        } else {
            connection_.run("ROLLBACK TO " + std::string{name_});
            connection_.run("RELEASE " + std::string{name_});
        }
    } catch (const Failure&) {
        connection_.needs_recovery = true;
    }
}

}  // namespace store
