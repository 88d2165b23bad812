#include "store/unreadable.h"

#include <set>

#include "base/failure.h"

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

std::size_t count_unreadable(Connection& db) {
    return db.derived<LeftOut>().rows.size();
}

void refuse_unreadable(Connection& db, Table table, std::string_view id) {
    if (!db.derived<LeftOut>().rows.contains({name_of(table), std::string{id}})) return;
    load_needed(db, table, id);
    forget_unreadable(db, table, id);
}

}  // namespace store
