#include "store/unreadable_records.h"

#include <set>

#include "base/failure.h"
#include "store/workspace.h"

namespace store {

namespace {

struct UnreadableRows {
    std::set<UnreadableRow> rows;
};

}  // namespace

Record open_or_skip(Connection& db, Table table, std::string_view id, std::string_view sealed) {
    try {
        return db.payloads.open(name_of(table), id, sealed);
    } catch (const Failure&) {
        mark_unreadable(db, table, id);
        return nullptr;
    }
}

void mark_unreadable(Connection& db, Table table, std::string_view id) {
    mark_unreadable(db, {name_of(table), std::string{id}});
}

void mark_unreadable(Connection& db, const UnreadableRow& row) {
    db.cached<UnreadableRows>().rows.insert(row);
}

void unmark_unreadable(Connection& db, Table table, std::string_view id) {
    unmark_unreadable(db, {name_of(table), std::string{id}});
}

void unmark_unreadable(Connection& db, const UnreadableRow& row) {
    db.cached<UnreadableRows>().rows.erase(row);
}

std::vector<std::string> list_unreadable(Connection& db) {
    std::vector<std::string> names;
    for (const auto& [table, id] : db.cached<UnreadableRows>().rows)
        names.push_back(table + ' ' + id);
    return names;
}

ReadConnection::ReadConnection(Workspace& workspace)
    : workspace_(workspace), own_(workspace.file(), Connection::read_only) {}

ReadConnection::~ReadConnection() {
    std::set<UnreadableRow>& rows = own_.cached<UnreadableRows>().rows;
    if (rows.empty()) return;
    try {
        workspace_.lock()->cached<UnreadableRows>().rows.merge(rows);
    } catch (const Failure&) {
        // The next reader reports them.
    }
}

void require_readable(Connection& db, Table table, std::string_view id) {
    if (!db.cached<UnreadableRows>().rows.contains({name_of(table), std::string{id}})) return;
    load_record_strict(db, table, id);
    unmark_unreadable(db, table, id);
}

}  // namespace store
