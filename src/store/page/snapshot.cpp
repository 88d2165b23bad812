#include "store/page/snapshot.h"

#include <fmt/format.h>

#include "base/ids.h"
#include "store/records.h"
#include "store/settings_rows.h"
#include "store/unreadable_records.h"

namespace store {

namespace {

Record unchanged(const Record& record) {
    return record;
}

struct ShownTable {
    const char* member;
    Table table;
    Record (*shown)(const Record& record);  // returns null to hide the record
};
constexpr std::array<ShownTable, 6> shown_tables{{{"accounts", Table::accounts, unchanged},
                                                  {"projects", Table::projects, unchanged},
                                                  {"agents", Table::agents, unchanged},
                                                  {"imports", Table::import_jobs, with_few_warnings},
                                                  {"memory", Table::memory, unchanged},
                                                  {"settings", Table::settings, visible_setting}}};

struct Lists {
    std::array<std::shared_ptr<const RowList<ShownRecord>>, shown_tables.size()> lists;
    std::array<std::uint64_t, shown_tables.size()> versions{};
    std::string digest;
};

RowList<ShownRecord> read_rows(Connection& db, const ShownTable& shown, std::int64_t first,
                               std::int64_t last) {
    const std::string table = name_of(shown.table);
    RowList<ShownRecord> items;
    Rows rows =
        db.query("SELECT rowid,id,payload FROM " + table + " WHERE rowid BETWEEN ?1 AND ?2 ORDER BY rowid",
                 first, last);
    while (rows.next()) {
        const Record stored = open_or_skip(db, shown.table, rows.text(1), rows.text(2));
        const Record record = stored ? shown.shown(stored) : nullptr;
        if (!record) continue;
        items.push_back(std::make_shared<const ShownRecord>(
            ShownRecord{rows.integer(0), base::quick_hash(base::serialize_json(*record)), record}));
    }
    return items;
}

// Equal records in the same order have the same digest, even after a restart.
std::string digest_of(const Lists& lists) {
    std::string digests;
    for (const auto& list : lists.lists) {
        for (const auto& item : *list)
            digests.append(reinterpret_cast<const char*>(&item->digest), sizeof item->digest);
        digests += '|';
    }
    return fmt::format("{:016x}", base::quick_hash(digests));
}

const Lists& current_lists(Connection& db) {
    auto& lists = db.cached<Lists>();
    bool changed = false;
    for (std::size_t i = 0; i < shown_tables.size(); ++i) {
        const ShownTable& shown = shown_tables[i];
        const std::uint64_t version = db.version(name_of(shown.table));
        if (lists.lists[i] && lists.versions[i] == version) continue;
        const ChangedRows rows = db.rows_written_since(name_of(shown.table), lists.versions[i]);
        lists.lists[i] = update_row_list(lists.lists[i], rows, [&](std::int64_t first, std::int64_t last) {
            return read_rows(db, shown, first, last);
        });
        lists.versions[i] = version;
        changed = true;
    }
    if (changed) lists.digest = digest_of(lists);
    return lists;
}

std::optional<TaskCursor> read_cursor(const Json& request) {
    const Json& epoch = base::member(request, "taskEpoch");
    const Json& generation = base::member(request, "taskGeneration");
    if (!epoch.is_string() || !generation.is_number_integer() || generation < 0) return std::nullopt;
    return TaskCursor{epoch.get<std::string>(), generation.get<std::uint64_t>()};
}

}  // namespace

Record with_few_warnings(const Record& import) {
    constexpr std::size_t shown_warnings = 20;
    Json shown = *import;
    Json& warnings = shown["warnings"];
    if (warnings.is_array()) {
        shown["warningCount"] = warnings.size();
        if (warnings.size() > shown_warnings)
            warnings.erase(warnings.begin() + shown_warnings, warnings.end());
    }
    return std::make_shared<const Json>(std::move(shown));
}

Snapshot take_snapshot(Connection& db, const Json& request) {
    const std::optional<TaskCursor> cursor = read_cursor(request);
    const Lists& lists = current_lists(db);
    Snapshot snapshot{.tasks = task_changes(db, cursor), .digest = lists.digest};
    snapshot.same_tasks = snapshot.tasks.since_cursor && cursor->generation == snapshot.tasks.generation;
    if (!base::text_equals(request, "restDigest", lists.digest)) snapshot.lists = lists.lists;
    return snapshot;
}

Json serialize_snapshot(const Snapshot& snapshot) {
    const TaskChanges& tasks = snapshot.tasks;
    Json reply{{"taskEpoch", tasks.epoch},
               {"taskGeneration", tasks.generation},
               {"tasksDelta", tasks.since_cursor},
               {"tasks", Json::array()},
               {"restDigest", snapshot.digest}};
    for (const Record& summary : tasks.summaries)
        reply["tasks"].push_back(*summary);
    if (snapshot.same_tasks) {
        reply["taskIdsSame"] = true;
    } else {
        Json& ids = reply["taskIds"] = Json::array();
        for (const auto& task : *tasks.all)
            ids.push_back(task->id);
    }
    if (!snapshot.lists.front()) {
        reply["restSame"] = true;
        return reply;
    }
    for (std::size_t i = 0; i < shown_tables.size(); ++i) {
        Json& list = reply[shown_tables[i].member] = Json::array();
        for (const auto& item : *snapshot.lists[i])
            list.push_back(*item->record);
    }
    return reply;
}

}  // namespace store
