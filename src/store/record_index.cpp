#include "store/record_index.h"

#include <algorithm>

#include "base/failure.h"
#include "base/time.h"
#include "store/outside_writes.h"
#include "store/purposes.h"
#include "store/quick_record.h"
#include "store/unreadable.h"
#include "store/whole_table.h"

namespace store {

namespace {

struct Known {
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
    std::string Known::*place;
};
constexpr TextMember text_members[] = {
    {"kind", &Known::kind},
    {"status", &Known::status},
    {"conversationId", &Known::conversation},
    {"contextConversationId", &Known::context},
    {"agentId", &Known::agent},
    {"projectId", &Known::project},
    {"accountId", &Known::account},
    {"taskId", &Known::task},
    {"originConversation", &Known::origin},
};

struct TimeMember {
    std::string_view name;
    std::int64_t Known::*place;
};
constexpr TimeMember time_members[] = {
    {"createdAt", &Known::created}, {"at", &Known::at}, {"finishedAt", &Known::finished}};

// Gives a record that is being written the interface of QuickRecord.
struct OpenRecord {
    const Json& record;
    std::string_view text(std::string_view member) const { return base::text(record, member); }
    double seconds(std::string_view member) const { return base::json_seconds(base::member(record, member)); }
    bool flag(std::string_view member) const { return base::flag(record, member); }
    bool has_items(std::string_view member) const { return !base::array(record, member).empty(); }
};

template <class AnyRecord>
Known read_known(const AnyRecord& record) {
    Known known;
    for (const auto& [name, place] : text_members)
        known.*place = record.text(name);
    if (known.task.empty()) known.task = record.text("teamRunId");  // a member's task is part of the team run
    for (const auto& [name, place] : time_members)
        known.*place = static_cast<std::int64_t>(record.seconds(name));
    known.is_hidden = is_hidden_run(record);
    known.is_undecided = record.flag("pendingMerge") || record.flag("changesUnknown");  // not listed yet
    known.has_changes = record.has_items("changes");
    known.has_files = record.has_items("attachments");
    return known;
}

void insert(Connection& db, Table table, std::int64_t row, const Known& known) {
    db.run(
        "INSERT OR REPLACE INTO temp.record_index "
        "VALUES(?1,?2,?3,?4,?5,?6,?7,?8,?9,?10,?11,?12,?13,?14,?15,?16,?17)",
        static_cast<int>(table), row, known.kind, known.status, known.conversation, known.context,
        known.agent, known.project, known.account, known.task, known.origin, known.time(),
        known.finished ? known.finished : known.time(), known.is_hidden, known.is_undecided,
        known.has_changes, known.has_files);
}

struct Deleted {
    using OfTable = std::vector<std::pair<std::uint64_t, std::string>>;  // the table's version, the id
    std::array<OfTable, table_count> tables;
};

struct Found {
    std::vector<std::pair<std::int64_t, Known>> rows;
    std::vector<std::string> unreadable;  // ids
};

Found read_rows(Connection& db, Table table, std::int64_t first, std::int64_t last) {
    Found found;
    Rows rows = db.query(
        "SELECT rowid,payload,id FROM main." + std::string{name_of(table)} + " WHERE rowid BETWEEN ?1 AND ?2",
        first, last);
    while (rows.next()) {
        try {
            found.rows.emplace_back(rows.integer(0), read_known(QuickRecord{rows.text(1)}));
        } catch (const Failure&) {
            found.unreadable.push_back(rows.text_copy(2));
        }
    }
    return found;
}

// Names the index to use: without statistics, SQLite would read all records of the table.
std::string_view index_for(const Choice& choice) {
    if (!choice.conversation.empty()) return " INDEXED BY record_conversation";
    const bool are_few = !choice.statuses.empty() && std::ranges::count(choice.statuses, "completed") == 0;
    if (are_few) return " INDEXED BY record_status";
    return choice.kind.empty() ? "" : " INDEXED BY record_kind";
}

}  // namespace

void open_record_index(Connection& db) {
    db.script(
        "CREATE TABLE temp.record_index(place INTEGER,row INTEGER,kind TEXT,status TEXT,conversation TEXT,"
        "context TEXT,agent TEXT,project TEXT,account TEXT,task TEXT,origin TEXT,time INTEGER,ended INTEGER,"
        "hidden INTEGER,undecided INTEGER,changed INTEGER,files INTEGER,"
        "PRIMARY KEY(place,row)) WITHOUT ROWID;"
        "CREATE INDEX temp.record_status ON record_index(place,status);"
        "CREATE INDEX temp.record_kind ON record_index(place,kind);"
        "CREATE INDEX temp.record_conversation ON record_index(place,conversation);"
        "CREATE TABLE temp.indexed_tables(place INTEGER PRIMARY KEY,others INTEGER,told INTEGER);");
}

// The list of indexed tables is in the same temporary database as the index, so that a rollback reverts both.
void fill_record_index(Connection& db, Table table) {
    const auto others = static_cast<std::int64_t>(db.version_of_others());
    const std::int64_t told = told_writes(db);
    const int place = static_cast<int>(table);
    std::optional<std::int64_t> known;
    {
        Rows filled =
            db.query("SELECT told FROM temp.indexed_tables WHERE place=?1 AND others=?2", place, others);
        if (filled.next()) known = filled.integer(0);
    }
    if (known == told) return;
    std::vector<Found> pieces;
    if (known) {
        for (const std::int64_t row : rows_told_since(db, table, *known))
            pieces.push_back(read_rows(db, table, row, row));
    } else {
        pieces = read_whole_table(db, table, [&](Connection& reader, std::int64_t first, std::int64_t last) {
            return read_rows(reader, table, first, last);
        });
    }
    Savepoint savepoint{db, "fill_record_index", Savepoint::memory};
    if (!known) db.run("DELETE FROM temp.record_index WHERE place=?1", place);
    for (const Found& piece : pieces) {
        for (const auto& [row, record] : piece.rows)
            insert(db, table, row, record);
        for (const std::string& id : piece.unreadable)
            note_unreadable(db, table, id);
    }
    db.run("INSERT OR REPLACE INTO temp.indexed_tables VALUES(?1,?2,?3)", place, others, told);
    savepoint.release();
}

void note_record(Connection& db, Table table, std::int64_t row, const Json& record) {
    insert(db, table, row, read_known(OpenRecord{record}));
}

void forget_record(Connection& db, Table table, std::int64_t row, std::string_view id) {
    db.run("DELETE FROM temp.record_index WHERE place=?1 AND row=?2", static_cast<int>(table), row);
    Deleted::OfTable& deleted = db.derived<Deleted>().tables[static_cast<std::size_t>(table)];
    if (deleted.size() == 2 * Connection::most_rows_known)
        deleted.erase(deleted.begin(), deleted.begin() + Connection::most_rows_known);
    deleted.emplace_back(db.version(name_of(table)), id);
}

std::vector<std::string> deleted_since(Connection& db, Table table, std::uint64_t version) {
    std::vector<std::string> ids;
    for (const auto& [at, id] : db.derived<Deleted>().tables[static_cast<std::size_t>(table)]) {
        if (at > version) ids.push_back(id);
    }
    return ids;
}

Selection select_records(Connection& db, Table table, const Choice& choice) {
    Selection selection;
    std::string& sql = selection.sql;
    const auto where = [&](std::string_view condition, std::string_view value) {
        if (value.empty()) return;
        sql.append(sql.empty() ? " WHERE " : " AND ").append(condition);
        selection.values.emplace_back(value);
    };
    where("t.id>=?", choice.id_prefix);
    where("t.id<?", choice.id_prefix.empty() ? "" : std::string{choice.id_prefix} + '\xff');
    const std::size_t about_ids = selection.values.size();
    where("r.kind=?", choice.kind);
    where("r.conversation=?", choice.conversation);
    where("r.context=?", choice.context);
    where("r.agent=?", choice.agent);
    where("r.project=?", choice.project);
    where("length(r.project)=CAST(? AS INTEGER)", choice.without_project ? "0" : "");
    where("r.account=?", choice.account);
    where("r.task=?", choice.task);
    where("r.undecided=CAST(? AS INTEGER)", choice.is_undecided ? "1" : "");
    if (choice.since > 0) where("r.time>=CAST(? AS INTEGER)", std::to_string(choice.since));
    std::string marks;
    for (const std::string_view status : choice.statuses) {
        marks += marks.empty() ? "?" : ",?";
        selection.values.emplace_back(status);
    }
    if (!marks.empty()) sql += (sql.empty() ? " WHERE r.status IN(" : " AND r.status IN(") + marks + ')';

    const std::string records = "main." + std::string{name_of(table)} + " t";
    if (selection.values.size() == about_ids) {
        sql = " FROM " + records + sql + " ORDER BY t.rowid";
        return selection;
    }
    fill_record_index(db, table);
    // CROSS JOIN makes SQLite read the index first, not the records.
    sql = " FROM temp.record_index r" + std::string{index_for(choice)} + " CROSS JOIN " + records +
          " ON t.rowid=r.row" + sql + " AND r.place=" + std::to_string(static_cast<int>(table)) +
          " ORDER BY r.row";
    return selection;
}

}  // namespace store
