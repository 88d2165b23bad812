#include "store/unreadable.h"

#include <set>

#include "base/failure.h"

namespace store {

namespace {

struct Unreadable {
    std::set<std::pair<Table, std::string>> records;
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
    db.derived<Unreadable>().records.emplace(table, id);
}

void forget_unreadable(Connection& db, Table table, std::string_view id) {
    db.derived<Unreadable>().records.erase({table, std::string{id}});
}

std::size_t count_unreadable(Connection& db) {
    return db.derived<Unreadable>().records.size();
}

void refuse_unreadable(Connection& db, Table table, std::string_view id) {
    if (!db.derived<Unreadable>().records.contains({table, std::string{id}})) return;
    load_needed(db, table, id);
    forget_unreadable(db, table, id);
}

}  // namespace store
