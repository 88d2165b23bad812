#include "store/unreadable.h"

#include <set>

#include "base/failure.h"
#include "store/workspace.h"

namespace store {

namespace {

struct LeftOut {
    std::set<Unreadable> rows;
};

}  // namespace

Record open_or_leave_out(Connection& db, Table table, std::string_view id, std::string_view sealed) {
    try {
        return db.payloads.open(name_of(table), id, sealed);
    } catch (const Failure&) {
        note_unreadable(db, table, id);
        return nullptr;
    }
}

void note_unreadable(Connection& db, Table table, std::string_view id) {
    note_unreadable(db, {name_of(table), std::string{id}});
}

void note_unreadable(Connection& db, const Unreadable& row) {
    db.derived<LeftOut>().rows.insert(row);
}

void forget_unreadable(Connection& db, Table table, std::string_view id) {
    forget_unreadable(db, {name_of(table), std::string{id}});
}

void forget_unreadable(Connection& db, const Unreadable& row) {
    db.derived<LeftOut>().rows.erase(row);
}

std::vector<std::string> list_unreadable(Connection& db) {
    std::vector<std::string> names;
    for (const auto& [table, id] : db.derived<LeftOut>().rows)
        names.push_back(table + ' ' + id);
    return names;
}

Reader::Reader(Workspace& workspace) : workspace_(workspace), own_(workspace.file(), Connection::read_only) {}

Reader::~Reader() {
    std::set<Unreadable>& rows = own_.derived<LeftOut>().rows;
    if (rows.empty()) return;
    try {
        workspace_.lock()->derived<LeftOut>().rows.merge(rows);
    } catch (const Failure&) {
        // The next reader reports them.
    }
}

void refuse_unreadable(Connection& db, Table table, std::string_view id) {
    if (!db.derived<LeftOut>().rows.contains({name_of(table), std::string{id}})) return;
    load_needed(db, table, id);
    forget_unreadable(db, table, id);
}

}  // namespace store
