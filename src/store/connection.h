#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <sqlite3.h>
#include <string>
#include <string_view>
#include <typeindex>
#include <unordered_map>
#include <vector>

#include "base/lifetime.h"
#include "store/payloads.h"

namespace store {

// Error message for every failure of the database itself.
inline constexpr const char* database_failure = "Local database operation failed; data was not reset";

// Quotes the name of a table, column or index for SQL.
std::string quote_identifier(std::string_view name);

struct Blob {
    std::string_view bytes;
};

// Result rows of a running statement. Texts and blobs are valid until the next row.
class Rows {
  public:
    Rows(Rows&& other) noexcept;
    ~Rows();
    bool next();
    std::int64_t integer(int column) const { return sqlite3_column_int64(statement_, column); }
    double number(int column) const { return sqlite3_column_double(statement_, column); }
    bool is_null(int column) const { return sqlite3_column_type(statement_, column) == SQLITE_NULL; }
    std::string_view text(int column) const LIFETIME_BOUND;  // also for blobs
    std::string text_copy(int column) const { return std::string{text(column)}; }

  private:
    friend class Connection;
    Rows(class Connection& connection, sqlite3_stmt* statement)
        : connection_(&connection), statement_(statement) {}
    Connection* connection_;
    sqlite3_stmt* statement_;
    bool ended_ = false;
};

// A connection to a database file, used by one thread at a time. Caches prepared statements. Database errors
// are thrown as Failure with `database_failure`.
class Connection {
  public:
    enum Mode { read_write, read_only };
    Connection(const std::filesystem::path& file, Mode mode);
    ~Connection();
    Connection(const Connection&) = delete;

    // Runs one statement with the parameters ?1, ?2 …: texts, integers, doubles, Blob, nullptr.
    template <class... Values>
    Rows query(std::string_view sql, const Values&... values) LIFETIME_BOUND {
        Rows rows{*this, acquire_statement(sql)};
        int position = 0;
        (bind(rows.statement_, ++position, values), ...);
        return rows;
    }

    // Like query(), for a number of text parameters that is known only at run time.
    Rows query_with(std::string_view sql, const std::vector<std::string_view>& values) LIFETIME_BOUND {
        Rows rows{*this, acquire_statement(sql)};
        int position = 0;
        for (const std::string_view value : values)
            bind(rows.statement_, ++position, value);
        return rows;
    }

    template <class... Values>
    void run(std::string_view sql, const Values&... values) {
        Rows rows = query(sql, values...);
        while (rows.next()) {
        }
    }

    void run_script(const char* statements);  // constant SQL only
    // With `keep`, closing the last connection doesn't checkpoint the write-ahead log. For a file that was
    // refused and has to stay unchanged.
    void keep_log_on_close(bool keep);
    bool in_transaction() const { return sqlite3_get_autocommit(handle_) == 0; }
    std::int64_t changed_rows() const { return sqlite3_changes64(handle_); }
    sqlite3* handle() const { return handle_; }
    const std::filesystem::path& file() const { return file_; }

    // Returns a number that grows whenever any connection or process writes to the table. Caches derived from
    // a table use it as their key.
    std::uint64_t version(std::string_view table);
    std::uint64_t external_version();  // counts writes of other connections only

    // Returns the rowids written since `version`, possibly with duplicates, nullopt if unknown: then the
    // whole table has to be read.
    static constexpr std::size_t max_known_rows = 8192;
    std::optional<std::vector<std::int64_t>> rows_written_since(std::string_view table,
                                                                std::uint64_t version);

    // Returns the connection's one object of this type, for caches derived from its tables.
    template <class Cached>
    Cached& cached() {
        std::shared_ptr<void>& object = cached_[typeid(Cached)];
        if (!object) object = std::make_shared<Cached>();
        return *static_cast<Cached*>(object.get());
    }
    void clear_caches();  // call after replacing the file's contents

    PayloadCache payloads;
    std::function<void()> wake_indexer = [] {};  // wakes the indexing thread
    bool needs_recovery = false;                 // set when a rollback failed

  private:
    friend class Rows;
    friend class Savepoint;
    static int authorize(void* self, int action, const char* table, const char*, const char* database,
                         const char*);
    void track_write(std::string_view table, std::int64_t row);
    sqlite3_stmt* acquire_statement(std::string_view sql);
    void release_statement(sqlite3_stmt* statement);
    void bind(sqlite3_stmt* statement, int position, std::string_view value);
    void bind(sqlite3_stmt* statement, int position, const char* value) {
        bind(statement, position, std::string_view{value});
    }
    void bind(sqlite3_stmt* statement, int position, const std::string& value) {
        bind(statement, position, std::string_view{value});
    }
    void bind(sqlite3_stmt* statement, int position, Blob value);
    void bind(sqlite3_stmt* statement, int position, std::nullptr_t);
    void bind(sqlite3_stmt* statement, int position, std::int64_t value);
    void bind(sqlite3_stmt* statement, int position, int value) {
        bind(statement, position, static_cast<std::int64_t>(value));
    }
    void bind(sqlite3_stmt* statement, int position, std::size_t value) {
        bind(statement, position, static_cast<std::int64_t>(value));
    }
    void bind(sqlite3_stmt* statement, int position, double value);

    std::filesystem::path file_;
    sqlite3* handle_ = nullptr;
    struct TextHash : std::hash<std::string_view> {
        using is_transparent = void;
    };
    template <class Value>
    using StringMap = std::unordered_map<std::string, Value, TextHash, std::equal_to<>>;
    struct TableWrites {
        std::uint64_t count = 0;
        std::vector<std::int64_t> rows;  // the latest ones
    };
    StringMap<std::vector<sqlite3_stmt*>> idle_;  // idle prepared statements, by their SQL
    StringMap<TableWrites> written_;              // by table, from the update hook
    std::string dropped_;                         // table dropped by the statement being prepared
    std::uint64_t external_writes_ = 0;           // writes of other connections
    std::uint64_t resets_ = 0;                    // rollbacks and replaced contents
    std::int64_t data_version_ = 0;
    std::unordered_map<std::type_index, std::shared_ptr<void>> cached_;
};

// A group of writes that is rolled back unless released. The outermost one takes the write lock at once:
// taking it later could fail if another process has written in between.
class Savepoint {
  public:
    // `memory`: writes only to the connection's temporary tables, so the file isn't locked.
    enum Scope { file, memory };
    Savepoint(Connection& connection, const char* name, Scope scope = file);
    ~Savepoint();
    Savepoint(const Savepoint&) = delete;
    void release();  // throws on failure and rolls back

  private:
    void roll_back() noexcept;
    Connection& connection_;
    const char* name_;
    bool outermost_;
    std::int64_t changes_before_;
    bool open_ = true;
};

}  // namespace store
