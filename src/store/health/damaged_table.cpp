#include "store/health/damaged_table.h"

#include <algorithm>
#include <limits>

#include "base/failure.h"
#include "base/text.h"

namespace health {

namespace {

using store::quote_identifier;

std::string_view text_of(sqlite3_stmt* row, int column) {
    const auto* const bytes = static_cast<const char*>(sqlite3_column_blob(row, column));
    return {bytes, static_cast<std::size_t>(sqlite3_column_bytes(row, column))};
}

std::vector<std::string> read_columns(store::Connection& db, const std::string& table) {
    const Statement rows = prepare(db, "PRAGMA table_info(" + quote_identifier(table) + ")");
    if (!rows) throw Failure{"Cannot read the database layout"};
    std::vector<std::string> columns;
    int result = 0;
    while ((result = sqlite3_step(rows.get())) == SQLITE_ROW)
        columns.emplace_back(text_of(rows.get(), 1));
    if (result != SQLITE_DONE || columns.empty()) throw Failure{"Cannot fully read the database columns"};
    return columns;
}

// Returns the column that identifies a row. `staged` has none, since its key consists of two columns.
std::string find_key_column(const std::string& table, const std::vector<std::string>& columns) {
    if (table == "staged") return "";
    if (table == "source_records" || table == "organization") return columns.front();
    return std::ranges::find(columns, "id") != columns.end() ? "id" : "";
}

}  // namespace

Statement prepare(store::Connection& db, const std::string& sql) {
    sqlite3_stmt* statement = nullptr;
    sqlite3_prepare_v2(db.handle(), sql.c_str(), -1, &statement, nullptr);
    return {statement, &sqlite3_finalize};
}

DamagedTable::DamagedTable(store::Connection& db, const std::string& name)
    : db_(db), name_(name), columns_(read_columns(db, name)), key_(find_key_column(name, columns_)) {
    if (!key_.empty())
        index_ =
            quote_identifier(name_) + " INDEXED BY " + quote_identifier("sqlite_autoindex_" + name_ + "_1");
}

bool DamagedTable::read(OnDamage on_damage, const std::function<void(sqlite3_stmt* row)>& visit) {
    std::string sql = "SELECT rowid";
    for (const std::string& column : columns_)
        sql += ',' + quote_identifier(column);
    const Statement rows = prepare(
        db_, sql + " FROM " + quote_identifier(name_) + " NOT INDEXED WHERE rowid>=?1 ORDER BY rowid");
    if (!rows) throw Failure{"Cannot read " + name_};
    std::int64_t next = std::numeric_limits<std::int64_t>::min();
    bool is_whole = true;
    while (true) {
        sqlite3_bind_int64(rows.get(), 1, next);
        int result = 0;
        while ((result = sqlite3_step(rows.get())) == SQLITE_ROW) {
            // Damaged pages can lead back to rows already read.
            next = std::max<std::int64_t>(next, sqlite3_column_int64(rows.get(), 0) + 1);
            guessed_steps_ = 0;
            visit(rows.get());
        }
        sqlite3_reset(rows.get());
        if (result == SQLITE_DONE) return is_whole;
        is_whole = false;
        const auto next_readable = on_damage == skip ? next_readable_row(next) : std::nullopt;
        if (!next_readable) return false;
        next = *next_readable;
    }
}

// `row` is the first one that can't be read. Returns where to continue, nullopt to give up.
std::optional<std::int64_t> DamagedTable::next_readable_row(std::int64_t row) {
    constexpr int max_guessed_steps = 100'000;
    if (!is_index_read_) {
        is_index_read_ = true;
        read_index([&](std::string_view, std::int64_t listed) { indexed_rows_.push_back(listed); });
        std::ranges::sort(indexed_rows_);
    }
    const auto broken = std::ranges::lower_bound(indexed_rows_, row);
    if (broken != indexed_rows_.end()) return *broken + 1;
    if (++guessed_steps_ > max_guessed_steps) return std::nullopt;
    return std::max<std::int64_t>(row, 0) + 1;
}

bool DamagedTable::read_index(const std::function<void(std::string_view id, std::int64_t row)>& visit) {
    if (index_.empty()) return false;
    const std::string sql = "SELECT " + quote_identifier(key_) + ",rowid FROM " + index_ + " ORDER BY 1";
    std::string last;
    for (const bool is_forward : {true, false}) {
        const Statement rows = prepare(db_, is_forward ? sql : sql + " DESC");
        if (!rows) return false;
        int result = 0;
        while ((result = sqlite3_step(rows.get())) == SQLITE_ROW) {
            const std::string_view id = text_of(rows.get(), 0);
            if (sqlite3_column_type(rows.get(), 0) != SQLITE_TEXT) return false;
            if (!is_forward && id <= last) return false;
            if (is_forward) last = id;
            visit(id, sqlite3_column_int64(rows.get(), 1));
        }
        if (is_forward && result == SQLITE_DONE) return true;
    }
    return false;
}

bool DamagedTable::is_indexed(std::string_view id) {
    if (index_.empty()) return false;
    const Statement rows =
        prepare(db_, "SELECT 1 FROM " + index_ + " WHERE " + quote_identifier(key_) + "=?1");
    if (!rows) return false;
    sqlite3_bind_text(rows.get(), 1, id.data(), static_cast<int>(id.size()), SQLITE_TRANSIENT);
    return sqlite3_step(rows.get()) == SQLITE_ROW;
}

}  // namespace health
