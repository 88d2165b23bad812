#pragma once

#include "store/records.h"

// Whatever is derived from the tables is made anew when another process has written, because nobody knows
// what: half a second among 20,000 chats. So the tool servers that write say which rows it was, in a record
// that is part of the same transaction.
namespace store {

void tell_writes(Connection& db);  // from now on, with all that save_record() and delete_record() do

void note_told_write(Connection& db, Table table, std::int64_t row);  // nothing for others
void note_untold_write(Connection& db);

struct ToldWrite {
    std::int64_t number;  // of all that were ever told
    Table table;
    std::int64_t row;
};

// Takes what was told since the last time. False when it doesn't explain everything.
bool take_told_writes(Connection& db, const std::function<void(const ToldWrite& write)>& take);

// How many were taken, and those of a table after that number.
std::int64_t told_writes(Connection& db);
std::vector<std::int64_t> rows_told_since(Connection& db, Table table, std::int64_t number);

}  // namespace store
