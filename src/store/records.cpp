#include "store/records.h"

#include "base/failure.h"
#include "store/change_log.h"
#include "store/chats/search.h"
#include "store/project_slug.h"
#include "store/record_index.h"
#include "store/unreadable_records.h"

namespace store {

namespace {

constexpr const char* names[table_count] = {"providers",   "accounts",    "models",        "agents",
                                            "projects",    "settings",    "memory",        "tasks",
                                            "task_events", "agent_runs",  "model_usage",   "approvals",
                                            "attachments", "import_jobs", "source_imports"};

constexpr std::size_t max_id_length = 199;
constexpr std::size_t max_payload_bytes = 16 << 20;

std::string select(Table table, std::string_view rest) {
    return "SELECT id,payload FROM main." + std::string{name_of(table)} + std::string{rest};
}

// The columns are id and payload.
std::vector<Record> open_rows(Connection& db, Table table, Rows rows) {
    constexpr std::size_t max_bytes = 32 << 20;
    std::vector<Record> records;
    std::vector<StoredPayload> batch;
    std::size_t bytes = 0;
    const auto open_batch = [&] {
        std::vector<Record> opened = db.payloads.open_all(name_of(table), batch);
        for (std::size_t i = 0; i < batch.size(); ++i) {
            if (opened[i]) {
                records.push_back(std::move(opened[i]));
            } else {
                mark_unreadable(db, table, batch[i].id);
            }
        }
        batch.clear();
        bytes = 0;
    };
    while (rows.next()) {
        batch.push_back({rows.text_copy(0), rows.text_copy(1)});
        bytes += batch.back().sealed.size();
        if (bytes > max_bytes) open_batch();
    }
    open_batch();
    return records;
}

std::string checked_id(const Json& record) {
    const std::string_view id = base::text(record, "id");
    if (id.empty() || id.size() > max_id_length) throw Failure{"Invalid record identifier"};
    return std::string{id};
}

Json with_work_slug(Connection& db, Json project, std::string_view id) {
    const Record stored = load_record_strict(db, Table::projects, id);
    project["workSlug"] = stored ? saved_work_slug(*stored) : new_work_slug(project, id);
    return project;
}

void write(Connection& db, Table table, std::string_view id, const Json& record) {
    const std::string sealed = seal_payload(record);
    if (sealed.size() > max_payload_bytes) throw Failure{"Record too large"};
    Savepoint savepoint{db, "entity_write"};
    std::int64_t row = 0;
    {
        Rows written = db.query("INSERT INTO main." + std::string{name_of(table)} +
                                    "(id,payload) VALUES(?1,?2) ON CONFLICT(id) DO UPDATE SET "
                                    "payload=excluded.payload RETURNING rowid",
                                id, Blob{sealed});
        while (written.next())
            row = written.integer(0);
    }
    update_record_index(db, table, row, record);
    log_change(db, table, row);
    if (is_searchable(table)) index_record(db, table, record);
    savepoint.release();
}

}  // namespace

const char* name_of(Table table) {
    return names[static_cast<int>(table)];
}

Record load_record(Connection& db, Table table, std::string_view id) {
    Rows rows = db.query(select(table, " WHERE id=?1"), id);
    return rows.next() ? open_or_skip(db, table, id, rows.text(1)) : nullptr;
}

Record load_row(Connection& db, Table table, std::int64_t row) {
    Rows rows = db.query(select(table, " WHERE rowid=?1"), row);
    return rows.next() ? open_or_skip(db, table, rows.text_copy(0), rows.text(1)) : nullptr;
}

Record load_record_strict(Connection& db, Table table, std::string_view id) {
    Rows rows = db.query(select(table, " WHERE id=?1"), id);
    return rows.next() ? db.payloads.open(name_of(table), id, rows.text(1)) : nullptr;
}

Record load_if_intact(Connection& db, Table table, std::string_view id) {
    try {
        return load_record(db, table, id);
    } catch (const Failure&) {
        return nullptr;
    }
}

bool has_record(Connection& db, Table table, std::string_view id) {
    return db.query("SELECT 1 FROM main." + std::string{name_of(table)} + " WHERE id=?1", id).next();
}

std::vector<Record> load_records(Connection& db, Table table) {
    return open_rows(db, table, db.query(select(table, " ORDER BY rowid")));
}

void save_record(Connection& db, Table table, const Json& record) {
    const std::string id = checked_id(record);
    require_readable(db, table, id);
    if (table == Table::projects) {
        write(db, table, id, with_work_slug(db, record, id));
    } else {
        write(db, table, id, record);
    }
}

void force_save_record(Connection& db, Table table, const Json& record) {
    unmark_unreadable(db, table, checked_id(record));
    save_record(db, table, record);
}

void delete_record(Connection& db, Table table, std::string_view id) {
    require_readable(db, table, id);
    force_delete_record(db, table, id);
}

void force_delete_record(Connection& db, Table table, std::string_view id) {
    const std::string name = name_of(table);
    Savepoint savepoint{db, "entity_delete"};
    {
        Rows deleted = db.query("DELETE FROM main." + name + " WHERE id=?1 RETURNING rowid", id);
        while (deleted.next())
            remove_from_record_index(db, table, deleted.integer(0), id);
    }
    log_change_without_row(db);
    if (is_searchable(table)) remove_text(db, name, name + ':' + std::string{id});
    savepoint.release();
    db.payloads.remove(name, id);
    unmark_unreadable(db, table, id);
}

std::vector<Record> find_records(Connection& db, Table table, const RecordFilter& filter) {
    const Selection chosen = select_records(db, table, filter);
    return open_rows(
        db, table,
        db.query_with("SELECT t.id,t.payload" + chosen.sql, {chosen.values.begin(), chosen.values.end()}));
}

std::vector<std::string> find_ids(Connection& db, Table table, const RecordFilter& filter) {
    const Selection chosen = select_records(db, table, filter);
    Rows rows = db.query_with("SELECT t.id" + chosen.sql, {chosen.values.begin(), chosen.values.end()});
    std::vector<std::string> ids;
    while (rows.next())
        ids.push_back(rows.text_copy(0));
    return ids;
}

std::vector<std::int64_t> find_rows(Connection& db, Table table, const RecordFilter& filter) {
    const Selection chosen = select_records(db, table, filter);
    Rows found = db.query_with("SELECT t.rowid" + chosen.sql, {chosen.values.begin(), chosen.values.end()});
    std::vector<std::int64_t> rows;
    while (found.next())
        rows.push_back(found.integer(0));
    return rows;
}

}  // namespace store
