#pragma once

#include "store/records.h"

namespace store {

// Index of record members that can be queried without opening records, in a temporary table of the
// connection. A table is indexed when first needed; after that, every write updates the index.
void open_record_index(Connection& db);  // once per connection

void fill_record_index(Connection& db, Table table);  // no-op if up to date

void update_record_index(Connection& db, Table table, std::int64_t row, const Json& record);
void remove_from_record_index(Connection& db, Table table, std::int64_t row, std::string_view id);

// Returns the ids of records deleted since `version` of the table, as far back as the written rows are known
// (Connection::rows_written_since).
std::vector<std::string> deleted_since(Connection& db, Table table, std::uint64_t version);

// The end of a SELECT over `record_index r` and `records t` that selects the chosen rows, and its parameters.
struct Selection {
    std::string sql;
    std::vector<std::string> values;
};
Selection select_records(Connection& db, Table table, const RecordFilter& filter);

}  // namespace store
