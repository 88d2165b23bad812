#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "store/connection.h"

// Reading where pages are broken. Statements are SQLite's own here: a failure is nothing unusual, and rows go
// from one database to the other as they are.
namespace health {

using Statement = std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)>;
Statement prepare(store::Connection& db, const std::string& sql);  // null when it cannot be had

class DamagedTable {
  public:
    // Fails when its columns cannot be had.
    DamagedTable(store::Connection& db, const std::string& name);
    const std::string& name() const { return name_; }
    const std::vector<std::string>& columns() const { return columns_; }
    const std::string& key() const { return key_; }  // the column whose ids an index lists; may be empty

    // Takes the rows in their order: the row's number, then its columns. Behind a broken page it goes on with
    // the next row that the index knows, or it ends there. Whether nothing was passed over.
    enum Breaks { read_on, stop };
    bool read(Breaks breaks, const std::function<void(sqlite3_stmt* row)>& take);

    // What its index lists, read from both ends where that is broken. Whether that was all.
    bool read_listed(const std::function<void(std::string_view id, std::int64_t row)>& take);
    bool lists(std::string_view id);

  private:
    std::optional<std::int64_t> next_after_break(std::int64_t row);

    store::Connection& db_;
    std::string name_;
    std::vector<std::string> columns_;
    std::string key_;
    std::string index_;                      // "… INDEXED BY …"
    std::vector<std::int64_t> listed_rows_;  // in order; read at the first broken page
    bool is_listed_ = false;
    int blind_steps_ = 0;
};

}  // namespace health
