#pragma once

#include "store/records.h"

namespace store {

// What is known of every record without opening it, in a table that lives in the connection's memory. It is
// filled for a table when somebody first asks for it, and the record writer keeps it in step.
void open_record_index(Connection& db);  // once for each connection

void fill_record_index(Connection& db, Table table);  // unless it is filled

void note_record(Connection& db, Table table, std::int64_t row, const Json& record);
void forget_record(Connection& db, Table table, std::int64_t row, std::string_view id);

// The ids of the records that were deleted since `version` of the table was read, as far back as the rows
// that were written are known (Connection::rows_written_since).
std::vector<std::string> deleted_since(Connection& db, Table table, std::uint64_t version);

// The rest of a statement over `record_index r` and `records t` that selects the chosen rows, with its texts.
struct Selection {
    std::string sql;
    std::vector<std::string> values;
};
Selection select_records(Connection& db, Table table, const Choice& choice);

}  // namespace store
