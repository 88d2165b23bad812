#include "store/page/workspace_changes.h"

#include <algorithm>
#include <charconv>
#include <set>

#include "base/ids.h"
#include "base/text.h"
#include "store/page/pictures.h"
#include "store/page/snapshot.h"
#include "store/record_index.h"
#include "store/settings_rows.h"
#include "store/unreadable_records.h"

namespace store {

namespace {

template <Table table>
Record with_picture_urls_of(const Record& record) {
    return with_picture_urls(table, record);
}

struct Source {
    const char* member;
    Table table;
    Record (*shown)(const Record& record);  // returns null to hide the record
};
// Hides notes that the app generated for agents.
Record own_note(const Record& note) {
    return base::flag(*note, "generated") ? nullptr : note;
}

constexpr Source sources[] = {
    {"accounts", Table::accounts, [](const Record& record) { return record; }},
    {"projects", Table::projects, with_picture_urls_of<Table::projects>},
    {"agents", Table::agents, with_picture_urls_of<Table::agents>},
    {"imports", Table::import_jobs, with_few_warnings},
    {"memory", Table::memory, own_note},
    {"settings", Table::settings, cached_setting},
    {"tasks", Table::tasks, nullptr},  // loaded separately, since they are large
};

// Identifies the connection. Table versions mean nothing to another one.
struct Epoch {
    std::string id = base::new_uuid();
};

// A cursor consists of the epoch and the version of each table.
class Cursor {
  public:
    Cursor(Connection& db, std::string_view since) : text_(db.cached<Epoch>().id) {
        const std::vector<std::string_view> parts = base::split(since, ' ');
        if (parts.front() == text_) since_ = {parts.begin() + 1, parts.end()};
    }
    // Returns the version of the next table that the page has, nullopt if unknown.
    std::optional<std::uint64_t> next(std::uint64_t now) {
        text_ += ' ' + std::to_string(now);
        std::uint64_t version = 0;
        if (position_ >= since_.size()) return std::nullopt;
        const std::string_view part = since_[position_++];
        const auto read = std::from_chars(part.data(), part.data() + part.size(), version);
        return read.ec == std::errc{} ? std::optional{version} : std::nullopt;
    }
    const std::string& text() const { return text_; }

  private:
    std::string text_;
    std::vector<std::string_view> since_;
    std::size_t position_ = 0;
};

using WrittenRows = std::optional<std::set<std::int64_t>>;  // nullopt: send the whole table

WrittenRows changed_rows(Connection& db, Table table, std::optional<std::uint64_t> since) {
    constexpr std::size_t max_changed_rows = 1000;
    const auto rows = since ? db.rows_written_since(name_of(table), *since) : std::nullopt;
    if (!rows || rows->size() > max_changed_rows) return std::nullopt;
    return std::set<std::int64_t>{rows->begin(), rows->end()};
}

std::vector<Record> load_changed(Connection& db, Table table, const WrittenRows& changed) {
    if (!changed) return load_records(db, table);
    std::vector<Record> records;
    for (const std::int64_t row : *changed) {
        if (Record record = load_row(db, table, row)) records.push_back(std::move(record));
    }
    return records;
}

}  // namespace

WorkspaceChanges find_workspace_changes(Connection& db, std::string_view since) {
    WorkspaceChanges changes;
    Cursor cursor{db, since};
    for (const Source& source : sources) {
        const std::uint64_t version = db.version(name_of(source.table));
        const std::optional<std::uint64_t> known = cursor.next(version);
        if (known == version) continue;
        const WrittenRows changed = changed_rows(db, source.table, known);
        WorkspaceChanges::List list{.member = source.member, .shown = source.shown, .is_whole = !changed};
        if (changed) list.removed = deleted_since(db, source.table, *known);
        if (source.table == Table::tasks) {
            changes.runs = changed ? load_runs(db, *changed) : current_runs(db);
        } else {
            list.records = load_changed(db, source.table, changed);
        }
        changes.lists.push_back(std::move(list));
    }
    changes.cursor = cursor.text();
    changes.unreadable = list_unreadable(db);
    changes.has_media = !find_rows(db, Table::attachments, {.id_prefix = "media-"}).empty();
    return changes;
}

Json serialize_workspace_changes(const WorkspaceChanges& changes) {
    Json lists = Json::object();
    for (const WorkspaceChanges::List& list : changes.lists) {
        Json records = Json::array();
        for (const Record& record : list.records) {
            if (const Record shown = list.shown(record)) records.push_back(*shown);
        }
        if (!list.shown) records = serialize_runs(changes.runs);
        if (!list.is_whole && records.empty() && list.removed.empty()) continue;
        lists[list.member] = {{"records", std::move(records)}};
        if (list.is_whole) lists[list.member]["whole"] = true;
        if (!list.removed.empty()) lists[list.member]["removed"] = list.removed;
    }
    return {{"cursor", changes.cursor},
            {"lists", std::move(lists)},
            {"unreadable", changes.unreadable},
            {"hasMedia", changes.has_media}};
}

}  // namespace store
