#include "store/change_log.h"

#include "base/failure.h"

namespace store {

namespace {

constexpr const char* record_id = "outside-writes";
constexpr std::size_t max_logged = 100;
constexpr std::size_t max_cached = 10'000;

struct ChangeLogState {
    bool is_on = false;
};

struct ReadChanges {
    std::optional<std::int64_t> count;
    std::vector<LoggedChange> writes;
};

Json load_log(Connection& db) {
    Rows rows = db.query("SELECT payload FROM main.attachments WHERE id=?1", record_id);
    return rows.next() ? open_payload(rows.text(0)) : Json{{"id", record_id}, {"kind", record_id}};
}

std::int64_t count_in(const Json& saved_log) {
    return base::integer(saved_log, "count");
}

void save_log(Connection& db, Json rows, std::int64_t count) {
    const Json saved_log{{"id", record_id}, {"kind", record_id}, {"count", count}, {"rows", std::move(rows)}};
    db.run(
        "INSERT INTO main.attachments(id,payload) VALUES(?1,?2) ON CONFLICT(id) DO UPDATE SET "
        "payload=excluded.payload",
        record_id, Blob{seal_payload(saved_log)});
}

// Only workspaces have such a record.
bool is_workspace(Connection& db) {
    return db.query("SELECT 1 FROM temp.sqlite_master WHERE name='record_index'").next();
}

}  // namespace

void enable_change_log(Connection& db) {
    db.cached<ChangeLogState>().is_on = true;
}

void log_change(Connection& db, Table table, std::int64_t row) {
    if (!db.cached<ChangeLogState>().is_on) return;
    const Json saved_log = load_log(db);
    Json rows = base::array(saved_log, "rows");
    if (rows.size() == max_logged) rows.erase(rows.begin());
    rows.push_back({static_cast<int>(table), row});
    save_log(db, std::move(rows), count_in(saved_log) + 1);
}

// Only counts the change. Readers notice the gap.
void log_change_without_row(Connection& db) {
    if (db.cached<ChangeLogState>().is_on) save_log(db, Json::array(), count_in(load_log(db)) + 1);
}

bool read_logged_changes(Connection& db, const std::function<void(const LoggedChange& change)>& visit) {
    if (!is_workspace(db)) return false;
    ReadChanges& known = db.cached<ReadChanges>();
    Json saved_log;
    try {
        saved_log = load_log(db);
    } catch (const Failure&) {
        return false;  // it was sealed with another key
    }
    const std::int64_t count = count_in(saved_log);
    const std::optional<std::int64_t> before = std::exchange(known.count, count);
    const Json& rows = base::array(saved_log, "rows");
    const std::int64_t first = count - std::ssize(rows);  // number of the last change before the logged ones
    if (!before || *before == count || *before < first || known.writes.size() > max_cached) {
        known.writes.clear();
        return false;
    }
    for (std::int64_t number = *before; number < count; ++number) {
        const Json& row = rows[static_cast<std::size_t>(number - first)];
        known.writes.push_back({number + 1, static_cast<Table>(row[0].get<int>()), row[1]});
        visit(known.writes.back());
    }
    return true;
}

std::int64_t last_logged_change(Connection& db) {
    return db.cached<ReadChanges>().count.value_or(0);
}

std::vector<std::int64_t> rows_logged_since(Connection& db, Table table, std::int64_t number) {
    std::vector<std::int64_t> rows;
    for (const LoggedChange& write : db.cached<ReadChanges>().writes)
        if (write.table == table && write.number > number) rows.push_back(write.row);
    return rows;
}

}  // namespace store
