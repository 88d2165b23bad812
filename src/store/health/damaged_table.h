#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "store/connection.h"

// Reads tables with damaged pages. Uses SQLite's own statements: errors are expected here, and rows are
// copied unchanged from one database to the other.
namespace health {

using Statement = std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)>;
Statement prepare(store::Connection& db, const std::string& sql);  // null on failure

class DamagedTable {
  public:
    // Fails if the table's columns can't be read.
    DamagedTable(store::Connection& db, const std::string& name);
    const std::string& name() const { return name_; }
    const std::vector<std::string>& columns() const { return columns_; }
    const std::string& key() const { return key_; }  // the indexed id column; may be empty

    // Calls `visit` for each row in order: the rowid, then the table's columns. After a damaged page,
    // `skip` continues with the next row known to the index and `stop` ends. Returns whether nothing was
    // skipped.
    enum OnDamage { skip, stop };
    bool read(OnDamage on_damage, const std::function<void(sqlite3_stmt* row)>& visit);

    // Calls `visit` for the entries of the table's index, from both ends if it is damaged. Returns whether
    // these were all.
    bool read_index(const std::function<void(std::string_view id, std::int64_t row)>& visit);
    bool is_indexed(std::string_view id);

  private:
    std::optional<std::int64_t> next_readable_row(std::int64_t row);

    store::Connection& db_;
    std::string name_;
    std::vector<std::string> columns_;
    std::string key_;
    std::string index_;                       // "… INDEXED BY …"
    std::vector<std::int64_t> indexed_rows_;  // sorted; read at the first damaged page
    bool is_index_read_ = false;
    int guessed_steps_ = 0;
};

}  // namespace health
