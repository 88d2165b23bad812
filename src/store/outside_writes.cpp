#include "store/outside_writes.h"

#include "base/failure.h"

namespace store {

namespace {

constexpr const char* record_id = "outside-writes";
constexpr std::size_t most_told = 100;
constexpr std::size_t most_kept = 10'000;

struct Telling {
    bool is_on = false;
};

struct Told {
    std::optional<std::int64_t> count;
    std::vector<ToldWrite> writes;
};

Json load_told(Connection& db) {
    Rows rows = db.query("SELECT payload FROM main.attachments WHERE id=?1", record_id);
    return rows.next() ? open_payload(rows.text(0)) : Json{{"id", record_id}, {"kind", record_id}};
}

std::int64_t count_in(const Json& told) {
    return base::integer(told, "count");
}

void tell(Connection& db, Json rows, std::int64_t count) {
    const Json told{{"id", record_id}, {"kind", record_id}, {"count", count}, {"rows", std::move(rows)}};
    db.run(
        "INSERT INTO main.attachments(id,payload) VALUES(?1,?2) ON CONFLICT(id) DO UPDATE SET "
        "payload=excluded.payload",
        record_id, Blob{seal_payload(told)});
}

// Only workspaces have such a record.
bool is_workspace(Connection& db) {
    return db.query("SELECT 1 FROM temp.sqlite_master WHERE name='record_index'").next();
}

}  // namespace

void tell_writes(Connection& db) {
    db.derived<Telling>().is_on = true;
}

void note_told_write(Connection& db, Table table, std::int64_t row) {
    if (!db.derived<Telling>().is_on) return;
    const Json told = load_told(db);
    Json rows = base::array(told, "rows");
    if (rows.size() == most_told) rows.erase(rows.begin());
    rows.push_back({static_cast<int>(table), row});
    tell(db, std::move(rows), count_in(told) + 1);
}

// Counts a write without listing its row. Readers notice the gap.
void note_untold_write(Connection& db) {
    if (db.derived<Telling>().is_on) tell(db, Json::array(), count_in(load_told(db)) + 1);
}

bool take_told_writes(Connection& db, const std::function<void(const ToldWrite& write)>& take) {
    if (!is_workspace(db)) return false;
    Told& known = db.derived<Told>();
    Json told;
    try {
        told = load_told(db);
    } catch (const Failure&) {
        return false;  // it was sealed with another key
    }
    const std::int64_t count = count_in(told);
    const std::optional<std::int64_t> before = std::exchange(known.count, count);
    const Json& rows = base::array(told, "rows");
    const std::int64_t first = count - std::ssize(rows);  // number of the last write before the listed ones
    if (!before || *before == count || *before < first || known.writes.size() > most_kept) {
        known.writes.clear();
        return false;
    }
    for (std::int64_t number = *before; number < count; ++number) {
        const Json& row = rows[static_cast<std::size_t>(number - first)];
        known.writes.push_back({number + 1, static_cast<Table>(row[0].get<int>()), row[1]});
        take(known.writes.back());
    }
    return true;
}

std::int64_t told_writes(Connection& db) {
    return db.derived<Told>().count.value_or(0);
}

std::vector<std::int64_t> rows_told_since(Connection& db, Table table, std::int64_t number) {
    std::vector<std::int64_t> rows;
    for (const ToldWrite& write : db.derived<Told>().writes)
        if (write.table == table && write.number > number) rows.push_back(write.row);
    return rows;
}

}  // namespace store
