#include "store/cached_list.h"

namespace store::cached_list_detail {

std::optional<WrittenRecords> written_since(Connection& db, Table table, std::uint64_t version) {
    constexpr std::size_t max_changed_rows = 1000;
    const std::string name = name_of(table);
    const ChangedRows changed = db.rows_written_since(name, version);
    if (!changed) return std::nullopt;
    const std::set<std::int64_t> rows{changed->begin(), changed->end()};
    if (rows.size() > max_changed_rows) return std::nullopt;
    WrittenRecords written;
    for (const std::int64_t row : rows) {
        Rows stored = db.query("SELECT payload FROM main." + name + " WHERE rowid=?1", row);
        written.emplace_back(row, stored.next() ? std::optional{stored.text_copy(0)} : std::nullopt);
    }
    return written;
}

}  // namespace store::cached_list_detail
