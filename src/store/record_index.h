#pragma once

#include "store/records.h"

namespace store {

// What is known of every record without opening it, in a table that lives in the connection's memory. It is
// filled for a table when somebody first asks for it, and the record writer keeps it in step.
void open_record_index(Connection& db);  // once for each connection

void fill_record_index(Connection& db, Table table);  // unless it is filled

void note_record(Connection& db, Table table, std::int64_t row, const Json& record);
void forget_record(Connection& db, Table table, std::int64_t row);

// The rest of a statement over `record_index r` and `records t` that selects the chosen rows, with its texts.
struct Selection {
    std::string sql;
    std::vector<std::string> values;
};
Selection select_records(Connection& db, Table table, const Choice& choice);

}  // namespace store
