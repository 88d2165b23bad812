#include "store/health/rebuild.h"

#include <algorithm>
#include <limits>

#include "base/failure.h"
#include "base/text.h"
#include "platform/seal.h"
#include "store/health/adapt_copy.h"
#include "store/health/backup_reader.h"
#include "store/health/damaged_table.h"
#include "store/health/lost_conversations.h"
#include "store/quick_record.h"
#include "store/schema.h"
#include "store/settings_rows.h"

namespace health {

namespace {

using store::Connection;
using store::quote_identifier;

struct Entry {
    std::string type;
    std::string name;
    std::string sql;
};

struct MissingRow {
    std::string id;
    std::int64_t row;
    bool is_unreadable;  // its page is intact, but not its contents
};

struct Table {
    DamagedTable source;
    std::vector<MissingRow> missing;
    std::vector<std::string> unindexed;    // ids that the table's own index lacks
    bool is_whole = true;                  // every page could be read
    bool is_index_read = false;            // the index could be read to its end
    bool is_lost = false;                  // missing in the schema
    std::vector<std::string> from_backup;  // ids of restored records
};

bool can_open(sqlite3_value* payload) {
    try {
        platform::open_sealed({static_cast<const char*>(sqlite3_value_blob(payload)),
                               static_cast<std::size_t>(sqlite3_value_bytes(payload))});
        return true;
    } catch (const Failure&) {
        return false;
    }
}

void run_stored(Connection& copy, const std::string& sql, const char* error_message) {
    if (sqlite3_exec(copy.handle(), sql.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK)
        throw Failure{error_message};
}

std::vector<Entry> read_layout(Connection& damaged) {
    store::Rows rows = base::or_fail("Cannot read the database layout", [&] {
        return damaged.query(
            "SELECT type,name,sql FROM sqlite_schema WHERE sql IS NOT NULL AND name NOT LIKE 'sqlite_%' "
            "ORDER "
            "BY CASE type WHEN 'table' THEN 0 ELSE 1 END");
    });
    return base::or_fail("Cannot fully read the database layout", [&] {
        std::vector<Entry> entries;
        while (rows.next())
            entries.push_back({rows.text_copy(0), rows.text_copy(1), rows.text_copy(2)});
        return entries;
    });
}

constexpr std::int64_t any_row = std::numeric_limits<std::int64_t>::min();

// Writes rows of one table into the copy and keeps their rowids.
class Writer {
  public:
    Writer(Connection& copy, const DamagedTable& table) : table_(table) {
        std::string names = "rowid";
        std::string placeholders = "?1";
        for (const std::string& column : table.columns()) {
            names += ',' + quote_identifier(column);
            placeholders += ",?";
        }
        const std::string name = quote_identifier(table.name());
        insert_ =
            prepare(copy, "INSERT OR REPLACE INTO " + name + '(' + names + ") VALUES(" + placeholders + ')');
        find_rowid_ = prepare(copy, "SELECT 1 FROM " + name + " WHERE rowid=?1");
        if (!table.key().empty())
            find_id_ =
                prepare(copy, "SELECT 1 FROM " + name + " WHERE " + quote_identifier(table.key()) + "=?1");
        const auto& columns = table.columns();
        const auto payload = std::ranges::find(columns, "payload");
        const auto& tables = store::workspace_tables();
        if (payload != columns.end() && std::ranges::find(tables, table.name()) != tables.end())
            payload_ = static_cast<int>(payload - columns.begin()) + 1;
    }

    // `first`: index of the table's first column in `row`. Returns false if the contents are damaged.
    bool write(sqlite3_stmt* row, int first, std::int64_t rowid) {
        const int count = static_cast<int>(table_.columns().size());
        if (payload_ && !can_open(sqlite3_column_value(row, payload_ - 1 + first))) return false;
        if (rowid != any_row) {
            sqlite3_bind_int64(insert_.get(), 1, rowid);
        } else {
            sqlite3_bind_null(insert_.get(), 1);
        }
        for (int i = 0; i < count; ++i) {
            sqlite3_value* const value = sqlite3_column_value(row, i + first);
            if (sqlite3_value_type(value) == SQLITE_TEXT && !is_text(value)) return false;
            sqlite3_bind_value(insert_.get(), i + 2, value);
        }
        const int result = sqlite3_step(insert_.get());
        sqlite3_reset(insert_.get());
        if (result != SQLITE_DONE) throw Failure{"Cannot copy " + table_.name()};
        return true;
    }
    bool has(std::string_view id) {
        return finds(find_id_, [&] { bind(find_id_, id); });
    }
    bool is_taken(std::int64_t rowid) {
        return finds(find_rowid_, [&] { sqlite3_bind_int64(find_rowid_.get(), 1, rowid); });
    }

  private:
    static void bind(const Statement& statement, std::string_view id) {
        sqlite3_bind_text(statement.get(), 1, id.data(), static_cast<int>(id.size()), SQLITE_TRANSIENT);
    }
    template <class Bind>
    static bool finds(const Statement& statement, Bind&& bind) {
        if (!statement) return false;
        bind();
        const bool found = sqlite3_step(statement.get()) == SQLITE_ROW;
        sqlite3_reset(statement.get());
        return found;
    }
    static bool is_text(sqlite3_value* value) {
        const auto* const bytes = reinterpret_cast<const char*>(sqlite3_value_text(value));
        return base::is_utf8({bytes, static_cast<std::size_t>(sqlite3_value_bytes(value))});
    }

    const DamagedTable& table_;
    Statement insert_{nullptr, &sqlite3_finalize};
    Statement find_id_{nullptr, &sqlite3_finalize};
    Statement find_rowid_{nullptr, &sqlite3_finalize};
    int payload_ = 0;  // 1-based index of the payload column; 0: none
};

[[noreturn]] void refuse(const DamagedTable& table) {
    throw Failure{"Cannot fully read " + table.name() + "; automatic repair stopped to avoid losing records"};
}

// `first`: index of the table's first column in `row`. Returns an empty string if the table has no `column`.
std::string text_in(const DamagedTable& table, sqlite3_stmt* row, int first, std::string_view column) {
    const auto found = std::ranges::find(table.columns(), column);
    if (found == table.columns().end()) return "";
    const auto column_index = static_cast<int>(found - table.columns().begin()) + first;
    const auto* const bytes = static_cast<const char*>(sqlite3_column_blob(row, column_index));
    return {bytes, bytes + sqlite3_column_bytes(row, column_index)};
}

std::int64_t count_rows(Connection& copy, const std::string& table) {
    store::Rows rows = copy.query("SELECT count(*) FROM " + quote_identifier(table));
    return rows.next() ? rows.integer(0) : 0;
}

void copy_table(Connection& copy, Table& table, OnUnreadable on_unreadable) {
    Writer writer{copy, table.source};
    const auto on_damage = on_unreadable == OnUnreadable::fail ? DamagedTable::stop : DamagedTable::skip;
    table.is_whole = table.source.read(on_damage, [&](sqlite3_stmt* row) {
        const std::int64_t rowid = sqlite3_column_int64(row, 0);
        if (writer.write(row, 1, rowid)) return;
        table.missing.push_back({text_in(table.source, row, 1, table.source.key()), rowid, true});
    });
    if (!table.is_whole && on_unreadable == OnUnreadable::fail) refuse(table.source);

    std::int64_t listed = 0;
    const std::size_t unreadable_rows = table.missing.size();
    table.is_index_read = table.source.read_index([&](std::string_view id, std::int64_t row) {
        ++listed;
        if (writer.has(id)) return;
        const auto known = table.missing.begin() + static_cast<std::ptrdiff_t>(unreadable_rows);
        if (std::any_of(table.missing.begin(), known,
                        [&](const MissingRow& other) { return other.id == id; }))
            return;
        table.missing.push_back({std::string{id}, row, false});
    });
    const auto missing = static_cast<std::int64_t>(table.missing.size());
    if (!table.is_index_read || count_rows(copy, table.source.name()) + missing == listed) return;
    store::Rows ids = copy.query("SELECT " + quote_identifier(table.source.key()) + " FROM " +
                                 quote_identifier(table.source.name()));
    while (ids.next()) {
        if (!table.source.is_indexed(ids.text(0))) table.unindexed.push_back(ids.text_copy(0));
    }
}

// The records of a run have the same id, and so do those of an import.
bool share_ids(std::string_view one, std::string_view other) {
    static const std::vector<std::vector<std::string_view>> groups = {
        {"tasks", "agent_runs", "model_usage", "approvals"}, {"import_jobs", "source_imports"}};
    return std::ranges::any_of(groups, [&](const auto& group) {
        return std::ranges::count(group, one) > 0 && std::ranges::count(group, other) > 0;
    });
}

struct MisplacedRowCounts {
    int moved = 0;
    int dropped = 0;
};

// A damaged page can attach rows to the wrong table. Moves them to the table whose index lists them.
void move_misplaced_rows(Connection& copy, Table& table, std::vector<Table>& all,
                         MisplacedRowCounts& counts) {
    const std::string table_name = quote_identifier(table.source.name());
    const std::string key = quote_identifier(table.source.key());
    for (const std::string& id : table.unindexed) {
        for (Table& other : all) {
            if (&other == &table || other.source.columns() != table.source.columns() ||
                share_ids(table.source.name(), other.source.name()))
                continue;
            const bool is_there = Writer{copy, other.source}.has(id);
            if (!is_there && !(other.is_index_read && other.source.is_indexed(id))) continue;
            if (!is_there) {
                std::string columns;
                for (const std::string& column : table.source.columns())
                    columns += (columns.empty() ? "" : ",") + quote_identifier(column);
                copy.run("INSERT INTO " + quote_identifier(other.source.name()) + '(' + columns +
                             ") SELECT " + columns + " FROM " + table_name + " WHERE " + key + "=?1",
                         id);
                std::erase_if(other.missing, [&](const MissingRow& missing) { return missing.id == id; });
            }
            copy.run("DELETE FROM " + table_name + " WHERE " + key + "=?1", id);
            ++(is_there ? counts.dropped : counts.moved);
            break;
        }
    }
}

// Whether unknown records may be missing, because the index could not be read either.
bool may_lack_more(const Table& table) {
    const bool is_known = table.is_whole || table.is_index_read;
    return (table.is_lost || !is_known) && !table.source.key().empty();
}

// If the losses are unknown, every record that only the backup has counts as missing.
void add_unknown_losses(Connection& backup, Connection& copy, Table& table) {
    if (table.is_lost || !may_lack_more(table)) return;
    Writer writer{copy, table.source};
    store::Rows rows = backup.query("SELECT " + quote_identifier(table.source.key()) + ",rowid FROM " +
                                    quote_identifier(table.source.name()));
    while (rows.next()) {
        const std::string id = rows.text_copy(0);
        if (!writer.has(id) &&
            std::ranges::none_of(table.missing, [&](const MissingRow& known) { return known.id == id; }))
            table.missing.push_back({id, rows.integer(1), false});
    }
}

// Recognizes records of deleted chats. They are missing too, but must not be restored.
class DeletedChats {
  public:
    DeletedChats(Connection& copy, const Table& chats) : chats_(chats), writer_(copy, chats.source) {}

    // `first`: index of the table's first column in `row`.
    bool includes_chat_of(const DamagedTable& table, sqlite3_stmt* row, int first) {
        if (may_lack_more(chats_)) return false;  // the deleted chats are unknown
        const std::string chat = chat_of(table, row, first);
        return !chat.empty() && !writer_.has(chat) &&
               std::ranges::none_of(chats_.missing,
                                    [&](const MissingRow& known) { return known.id == chat; });
    }

  private:
    static std::string chat_of(const DamagedTable& table, sqlite3_stmt* row, int first) {
        if (table.name() != "tasks" && table.name() != "agent_runs")
            return text_in(table, row, first, "conversation_id");
        try {
            const store::QuickRecord run{text_in(table, row, first, "payload")};
            return std::string{run.text("conversationId")};
        } catch (const Failure&) {
            return "";
        }
    }

    const Table& chats_;
    Writer writer_;
};

// Whether a setting is never taken from a backup. A phone removed since then would regain access.
bool is_never_restored(const Table& table, std::string_view id) {
    return table.source.name() == "settings" && store::setting_survives_restore(id);
}

void restore_missing_rows(Connection& backup, Connection& copy, Table& table, DeletedChats& deleted) {
    if (table.missing.empty() || table.source.key().empty()) return;
    std::string sql = "SELECT ";
    for (const std::string& column : table.source.columns())
        sql += quote_identifier(column) + ',';
    sql.back() = ' ';
    const Statement row = prepare(backup, sql + "FROM " + quote_identifier(table.source.name()) + " WHERE " +
                                              quote_identifier(table.source.key()) + "=?1");
    if (!row) return;
    Writer writer{copy, table.source};
    std::erase_if(table.missing, [&](const MissingRow& missing) {
        if (is_never_restored(table, missing.id)) return false;
        sqlite3_bind_text(row.get(), 1, missing.id.data(), static_cast<int>(missing.id.size()),
                          SQLITE_TRANSIENT);
        const std::int64_t rowid = writer.is_taken(missing.row) ? any_row : missing.row;
        const bool is_there = sqlite3_step(row.get()) == SQLITE_ROW;
        const bool was_deleted = is_there && deleted.includes_chat_of(table.source, row.get(), 0);
        const bool is_restored = is_there && !was_deleted && writer.write(row.get(), 0, rowid);
        sqlite3_reset(row.get());
        if (is_restored) table.from_backup.push_back(missing.id);
        return is_restored || was_deleted;
    });
}

// Restores a table that is missing in the schema. Nothing else tells what it contained.
void restore_table(Connection& backup, Connection& copy, Table& table, DeletedChats& deleted) {
    Writer writer{copy, table.source};
    DamagedTable{backup, table.source.name()}.read(DamagedTable::skip, [&](sqlite3_stmt* row) {
        const std::string id = text_in(table.source, row, 1, table.source.key());
        if (deleted.includes_chat_of(table.source, row, 1) || is_never_restored(table, id)) return;
        if (writer.write(row, 1, sqlite3_column_int64(row, 0))) table.from_backup.push_back(id);
    });
    table.is_lost = false;
}

// Returns whether one of the backups was intact.
bool restore_from_backups(const std::vector<std::filesystem::path>& backups, Connection& copy,
                          std::vector<Table>& tables) {
    DeletedChats deleted{copy, *std::ranges::find(tables, "conversations", [](const Table& table) {
                             return std::string_view{table.source.name()};
                         })};
    bool found = false;
    for (const std::filesystem::path& path : backups) {
        const auto lacks = [](const Table& table) { return table.is_lost || !table.missing.empty(); };
        if (found && std::ranges::none_of(tables, lacks)) break;
        try {
            const BackupReader backup{path};
            verify_backup(*backup);
            for (Table& table : tables) {
                if (table.is_lost) restore_table(*backup, copy, table, deleted);
                if (!found) add_unknown_losses(*backup, copy, table);
                restore_missing_rows(*backup, copy, table, deleted);
            }
            found = true;
        } catch (const Failure&) {
            // An older backup may be intact.
        }
    }
    return found;
}

// Adapts restored records to the present. Returns the names of the agents among them, whose permissions are
// those of the backup.
Json adapt_restored_records(Connection& copy, const std::vector<Table>& tables) {
    Json agents = Json::array();
    for (int i = 0; i < store::table_count; ++i) {
        const auto kind = static_cast<store::Table>(i);
        const std::string name = store::name_of(kind);
        const auto table =
            std::ranges::find(tables, name, [](const Table& one) { return one.source.name(); });
        if (table == tables.end()) continue;
        for (const std::string& id : table->from_backup) {
            const store::Record record = store::load_record(copy, kind, id);
            if (!record) continue;
            if (kind == store::Table::agents) agents.push_back(base::text(*record, "name"));
            const Json adapted = adapt_restored_record(kind, *record);
            if (adapted == *record) continue;
            copy.run("UPDATE main." + name + " SET payload=?2 WHERE id=?1", id,
                     store::Blob{store::seal_payload(adapted)});
        }
    }
    return agents;
}

Json report_of(Connection& copy, const std::vector<Table>& tables) {
    Json report{{"tables", Json::array()}, {"fromBackup", 0}, {"missing", 0}};
    for (const Table& table : tables) {
        report["tables"].push_back({{"table", table.source.name()},
                                    {"rows", count_rows(copy, table.source.name())},
                                    {"fromBackup", table.from_backup.size()},
                                    {"missing", table.missing.size()}});
        report["fromBackup"] = report["fromBackup"].get<std::size_t>() + table.from_backup.size();
        report["missing"] = report["missing"].get<std::size_t>() + table.missing.size();
    }
    return report;
}

// Adds the other schema entries of the damaged database, and the tables that it has lost.
void complete(Connection& copy, const std::vector<Entry>& layout, std::vector<Table>& tables) {
    for (const Entry& entry : layout) {
        if (store::type_in_schema(copy, entry.name).empty())
            run_stored(copy, entry.sql, "Cannot rebuild an index");
    }
    for (const std::string& name : store::workspace_tables()) {
        const auto is_it = [&](const Table& table) { return table.source.name() == name; };
        if (std::ranges::any_of(tables, is_it)) continue;
        tables.push_back({DamagedTable{copy, name}});
        tables.back().is_lost = true;
    }
}

}  // namespace

bool is_key_lost(Connection& db) {
    bool has_records = false;
    for (const std::string& table : store::workspace_tables()) {
        const Statement rows = prepare(db, "SELECT payload FROM " + table);
        while (rows && sqlite3_step(rows.get()) == SQLITE_ROW) {
            if (can_open(sqlite3_column_value(rows.get(), 0))) return false;
            has_records = true;
        }
    }
    return has_records;
}

Json rebuild(Connection& damaged, Connection& copy, const std::vector<std::filesystem::path>& backups,
             OnUnreadable on_unreadable) {
    // Otherwise SQLite rejects a truncated file.
    if (on_unreadable == OnUnreadable::skip) damaged.run_script("PRAGMA writable_schema=ON");
    const std::int64_t version =
        base::or_fail("Cannot read the database version", [&] { return store::schema_version(damaged); });
    const std::vector<Entry> layout = read_layout(damaged);
    if (is_key_lost(damaged)) throw Failure{platform::sealing_failure};

    std::vector<Table> tables;
    base::or_fail("Cannot write the repaired copy", [&] {
        copy.run_script("BEGIN");
        store::complete_schema(copy);  // the damaged schema may have wrong column names
    });
    for (const Entry& entry : layout) {
        if (entry.type != "table") continue;
        if (store::type_in_schema(copy, entry.name).empty())
            run_stored(copy, entry.sql, "Cannot recreate a table");
        tables.push_back({DamagedTable{damaged, entry.name}});
        if (tables.back().source.columns() != DamagedTable{copy, entry.name}.columns())
            throw Failure{"Cannot fully read the database columns"};
        copy_table(copy, tables.back(), on_unreadable);
    }
    MisplacedRowCounts misplaced;
    for (Table& table : tables)
        move_misplaced_rows(copy, table, tables, misplaced);
    complete(copy, layout, tables);
    const bool lacks_more = std::ranges::any_of(tables, may_lack_more);
    const bool has_backup = restore_from_backups(backups, copy, tables);
    for (const Table& table : tables) {
        const auto is_unreadable = [&](const MissingRow& missing) {
            return missing.is_unreadable && !is_never_restored(table, missing.id);
        };
        if (on_unreadable == OnUnreadable::fail && std::ranges::any_of(table.missing, is_unreadable))
            refuse(table.source);
    }
    Json agents;
    base::or_fail("Cannot write the repaired copy", [&] {
        agents = adapt_restored_records(copy, tables);
        add_lost_conversations(copy);
        copy.run_script(("PRAGMA user_version=" + std::to_string(version)).c_str());
        copy.run_script("COMMIT");
    });
    Json report = report_of(copy, tables);
    report["agentsFromBackup"] = std::move(agents);
    report["moved"] = misplaced.moved;
    report["dropped"] = misplaced.dropped;
    report["healthyBackup"] = has_backup;
    report["mayLackMore"] = lacks_more;
    return report;
}

}  // namespace health
