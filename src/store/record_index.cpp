#include "store/record_index.h"

#include <algorithm>

#include "base/failure.h"
#include "base/time.h"
#include "store/change_log.h"
#include "store/purposes.h"
#include "store/quick_record.h"
#include "store/unreadable_records.h"
#include "store/whole_table.h"

namespace store {

namespace {

struct IndexedMembers {
    std::string kind;
    std::string status;
    std::string conversation;
    std::string context;
    std::string agent;
    std::string project;
    std::string account;
    std::string task;
    std::string origin;
    std::int64_t created = 0;
    std::int64_t at = 0;
    std::int64_t finished = 0;
    bool is_hidden = false;
    bool is_undecided = false;
    bool has_changes = false;
    bool has_files = false;

    std::int64_t time() const { return created ? created : at; }
};

struct TextMember {
    std::string_view name;
    std::string IndexedMembers::*member;
};
constexpr TextMember text_members[] = {
    {"kind", &IndexedMembers::kind},
    {"status", &IndexedMembers::status},
    {"conversationId", &IndexedMembers::conversation},
    {"contextConversationId", &IndexedMembers::context},
    {"agentId", &IndexedMembers::agent},
    {"projectId", &IndexedMembers::project},
    {"accountId", &IndexedMembers::account},
    {"taskId", &IndexedMembers::task},
    {"originConversation", &IndexedMembers::origin},
};

struct TimeMember {
    std::string_view name;
    std::int64_t IndexedMembers::*member;
};
constexpr TimeMember time_members[] = {{"createdAt", &IndexedMembers::created},
                                       {"at", &IndexedMembers::at},
                                       {"finishedAt", &IndexedMembers::finished}};

// Gives a record that is being written the interface of QuickRecord.
struct JsonRecordReader {
    const Json& record;
    std::string_view text(std::string_view member) const { return base::text(record, member); }
    double seconds(std::string_view member) const { return base::json_seconds(base::member(record, member)); }
    bool flag(std::string_view member) const { return base::flag(record, member); }
    bool has_items(std::string_view member) const { return !base::array(record, member).empty(); }
};

template <class AnyRecord>
IndexedMembers read_indexed_members(const AnyRecord& record) {
    IndexedMembers members;
    for (const auto& [name, member] : text_members)
        members.*member = record.text(name);
    if (members.task.empty())
        members.task = record.text("teamRunId");  // a member's task is part of the team run
    for (const auto& [name, member] : time_members)
        members.*member = static_cast<std::int64_t>(record.seconds(name));
    members.is_hidden = is_hidden_run(record);
    members.is_undecided = record.flag("pendingMerge") || record.flag("changesUnknown");  // not listed yet
    members.has_changes = record.has_items("changes");
    members.has_files = record.has_items("attachments");
    return members;
}

void insert(Connection& db, Table table, std::int64_t row, const IndexedMembers& members) {
    db.run(
        "INSERT OR REPLACE INTO temp.record_index "
        "VALUES(?1,?2,?3,?4,?5,?6,?7,?8,?9,?10,?11,?12,?13,?14,?15,?16,?17)",
        static_cast<int>(table), row, members.kind, members.status, members.conversation, members.context,
        members.agent, members.project, members.account, members.task, members.origin, members.time(),
        members.finished ? members.finished : members.time(), members.is_hidden, members.is_undecided,
        members.has_changes, members.has_files);
}

struct DeletedRecords {
    using TableDeletions = std::vector<std::pair<std::uint64_t, std::string>>;  // the table's version, the id
    std::array<TableDeletions, table_count> tables;
};

struct IndexedRows {
    std::vector<std::pair<std::int64_t, IndexedMembers>> rows;
    std::vector<std::string> unreadable;  // ids
};

IndexedRows read_rows(Connection& db, Table table, std::int64_t first, std::int64_t last) {
    IndexedRows found;
    Rows rows = db.query(
        "SELECT rowid,payload,id FROM main." + std::string{name_of(table)} + " WHERE rowid BETWEEN ?1 AND ?2",
        first, last);
    while (rows.next()) {
        try {
            found.rows.emplace_back(rows.integer(0), read_indexed_members(QuickRecord{rows.text(1)}));
        } catch (const Failure&) {
            found.unreadable.push_back(rows.text_copy(2));
        }
    }
    return found;
}

// Names the index to use: without statistics, SQLite would read all records of the table.
std::string_view index_for(const RecordFilter& filter) {
    if (!filter.conversation.empty()) return " INDEXED BY record_conversation";
    const bool are_few = !filter.statuses.empty() && std::ranges::count(filter.statuses, "completed") == 0;
    if (are_few) return " INDEXED BY record_status";
    return filter.kind.empty() ? "" : " INDEXED BY record_kind";
}

}  // namespace

void open_record_index(Connection& db) {
    db.run_script(
        "CREATE TABLE temp.record_index(table_id INTEGER,row INTEGER,kind TEXT,status TEXT,conversation TEXT,"
        "context TEXT,agent TEXT,project TEXT,account TEXT,task TEXT,origin TEXT,time INTEGER,ended INTEGER,"
        "hidden INTEGER,undecided INTEGER,changed INTEGER,files INTEGER,"
        "PRIMARY KEY(table_id,row)) WITHOUT ROWID;"
        "CREATE INDEX temp.record_status ON record_index(table_id,status);"
        "CREATE INDEX temp.record_kind ON record_index(table_id,kind);"
        "CREATE INDEX temp.record_conversation ON record_index(table_id,conversation);"
        "CREATE TABLE temp.indexed_tables(table_id INTEGER PRIMARY KEY,external_version INTEGER,last_change "
        "INTEGER);");
}

// The list of indexed tables is in the same temporary database as the index, so that a rollback reverts both.
void fill_record_index(Connection& db, Table table) {
    const auto external_version = static_cast<std::int64_t>(db.external_version());
    const std::int64_t last_change = last_logged_change(db);
    const int table_id = static_cast<int>(table);
    std::optional<std::int64_t> known;
    {
        Rows filled =
            db.query("SELECT last_change FROM temp.indexed_tables WHERE table_id=?1 AND external_version=?2",
                     table_id, external_version);
        if (filled.next()) known = filled.integer(0);
    }
    if (known == last_change) return;
    std::vector<IndexedRows> pieces;
    if (known) {
        for (const std::int64_t row : rows_logged_since(db, table, *known))
            pieces.push_back(read_rows(db, table, row, row));
    } else {
        pieces = read_whole_table(db, table, [&](Connection& reader, std::int64_t first, std::int64_t last) {
            return read_rows(reader, table, first, last);
        });
    }
    Savepoint savepoint{db, "fill_record_index", Savepoint::memory};
    if (!known) db.run("DELETE FROM temp.record_index WHERE table_id=?1", table_id);
    for (const IndexedRows& piece : pieces) {
        for (const auto& [row, record] : piece.rows)
            insert(db, table, row, record);
        for (const std::string& id : piece.unreadable)
            mark_unreadable(db, table, id);
    }
    db.run("INSERT OR REPLACE INTO temp.indexed_tables VALUES(?1,?2,?3)", table_id, external_version,
           last_change);
    savepoint.release();
}

void update_record_index(Connection& db, Table table, std::int64_t row, const Json& record) {
    insert(db, table, row, read_indexed_members(JsonRecordReader{record}));
}

void remove_from_record_index(Connection& db, Table table, std::int64_t row, std::string_view id) {
    db.run("DELETE FROM temp.record_index WHERE table_id=?1 AND row=?2", static_cast<int>(table), row);
    DeletedRecords::TableDeletions& deleted =
        db.cached<DeletedRecords>().tables[static_cast<std::size_t>(table)];
    if (deleted.size() == 2 * Connection::max_known_rows)
        deleted.erase(deleted.begin(), deleted.begin() + Connection::max_known_rows);
    deleted.emplace_back(db.version(name_of(table)), id);
}

std::vector<std::string> deleted_since(Connection& db, Table table, std::uint64_t version) {
    std::vector<std::string> ids;
    for (const auto& [at, id] : db.cached<DeletedRecords>().tables[static_cast<std::size_t>(table)]) {
        if (at > version) ids.push_back(id);
    }
    return ids;
}

Selection select_records(Connection& db, Table table, const RecordFilter& filter) {
    Selection selection;
    std::string& sql = selection.sql;
    const auto where = [&](std::string_view condition, std::string_view value) {
        if (value.empty()) return;
        sql.append(sql.empty() ? " WHERE " : " AND ").append(condition);
        selection.values.emplace_back(value);
    };
    where("t.id>=?", filter.id_prefix);
    where("t.id<?", filter.id_prefix.empty() ? "" : std::string{filter.id_prefix} + '\xff');
    const std::size_t id_value_count = selection.values.size();
    where("r.kind=?", filter.kind);
    where("r.conversation=?", filter.conversation);
    where("r.context=?", filter.context);
    where("r.agent=?", filter.agent);
    where("r.project=?", filter.project);
    where("length(r.project)=CAST(? AS INTEGER)", filter.without_project ? "0" : "");
    where("r.account=?", filter.account);
    where("r.task=?", filter.task);
    where("r.undecided=CAST(? AS INTEGER)", filter.is_undecided ? "1" : "");
    if (filter.since > 0) where("r.time>=CAST(? AS INTEGER)", std::to_string(filter.since));
    std::string placeholders;
    for (const std::string_view status : filter.statuses) {
        placeholders += placeholders.empty() ? "?" : ",?";
        selection.values.emplace_back(status);
    }
    if (!placeholders.empty())
        sql += (sql.empty() ? " WHERE r.status IN(" : " AND r.status IN(") + placeholders + ')';

    const std::string records = "main." + std::string{name_of(table)} + " t";
    if (selection.values.size() == id_value_count) {
        sql = " FROM " + records + sql + " ORDER BY t.rowid";
        return selection;
    }
    fill_record_index(db, table);
    // CROSS JOIN makes SQLite read the index first, not the records.
    sql = " FROM temp.record_index r" + std::string{index_for(filter)} + " CROSS JOIN " + records +
          " ON t.rowid=r.row" + sql + " AND r.table_id=" + std::to_string(static_cast<int>(table)) +
          " ORDER BY r.row";
    return selection;
}

}  // namespace store
