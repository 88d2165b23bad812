#pragma once

#include "store/records.h"

// Tells other processes which rows were written. After a write by another process, everything derived from
// the tables would have to be rebuilt, which takes half a second with 20,000 chats. So tool servers list the
// rows that they write in a record that is part of the same transaction.
namespace store {

void tell_writes(Connection& db);  // for all later save_record() and delete_record() calls

void note_told_write(Connection& db, Table table, std::int64_t row);  // no-op without tell_writes()
void note_untold_write(Connection& db);

struct ToldWrite {
    std::int64_t number;  // among all writes ever listed
    Table table;
    std::int64_t row;
};

// Takes the writes listed since the last call. Returns false if they don't explain all changes.
bool take_told_writes(Connection& db, const std::function<void(const ToldWrite& write)>& take);

// The number of the last write taken, and the rows of a table written after `number`.
std::int64_t told_writes(Connection& db);
std::vector<std::int64_t> rows_told_since(Connection& db, Table table, std::int64_t number);

}  // namespace store
