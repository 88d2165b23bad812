#pragma once

#include "store/records.h"

// Tells other processes which rows were written. After a write by another process, everything derived from
// the tables would have to be rebuilt, which takes half a second with 20,000 chats. So tool servers log the
// rows that they write in a record that is part of the same transaction.
namespace store {

void enable_change_log(Connection& db);  // for all later save_record() and delete_record() calls

void log_change(Connection& db, Table table, std::int64_t row);  // no-op without enable_change_log()
void log_change_without_row(Connection& db);

struct LoggedChange {
    std::int64_t number;  // among all changes ever logged
    Table table;
    std::int64_t row;
};

// Reads the changes logged since the last call. Returns false if other rows may have changed, too.
bool read_logged_changes(Connection& db, const std::function<void(const LoggedChange& change)>& visit);

// The number of the last change read, and the rows of a table changed after `number`.
std::int64_t last_logged_change(Connection& db);
std::vector<std::int64_t> rows_logged_since(Connection& db, Table table, std::int64_t number);

}  // namespace store
