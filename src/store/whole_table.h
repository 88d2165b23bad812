#pragma once

#include <type_traits>

#include "base/parallel.h"
#include "store/records.h"

namespace store {

// Returns the results of read(connection, first row, last row) for a whole table, in order. Several
// connections read a large table in parallel, unless `db` has uncommitted rows that they can't see.
template <class Read>
auto read_whole_table(Connection& db, Table table, Read&& read) {
    using Part = std::invoke_result_t<Read&, Connection&, std::int64_t, std::int64_t>;
    constexpr std::int64_t min_parallel_rows = 2000;
    constexpr std::int64_t max_parts = 32;
    std::int64_t first = 0;
    std::int64_t last = -1;
    {
        Rows ends = db.query("SELECT min(rowid),max(rowid) FROM main." + std::string{name_of(table)});
        if (!ends.next() || ends.is_null(0)) return std::vector<Part>{};
        first = ends.integer(0);
        last = ends.integer(1);
    }
    std::vector<Part> parts(last - first < min_parallel_rows || db.in_transaction() ? 1 : max_parts);
    if (parts.size() == 1) {
        parts[0] = read(db, first, last);
        return parts;
    }
    const std::int64_t size = (last - first) / max_parts + 1;
    base::in_parallel(parts.size(), [&](std::size_t part) {
        Connection reader{db.file(), Connection::read_only};
        const std::int64_t begin = first + static_cast<std::int64_t>(part) * size;
        parts[part] = read(reader, begin, std::min(last, begin + size - 1));
    });
    return parts;
}

}  // namespace store
