#pragma once

#include <mutex>
#include <set>

#include "base/failure.h"
#include "base/guarded.h"
#include "store/quick_record.h"
#include "store/row_list.h"
#include "store/whole_table.h"
#include "store/workspace.h"

namespace store {

// Cached list of small items, one for each row of a table, for callers that would otherwise have to open
// every record. Rows whose item is null are left out.
template <class Item>
struct KeptList : RowList<Item> {
    bool lacks_some = false;  // some records can't be opened
};
template <class Item>
using ReadItem = std::shared_ptr<const Item> (*)(std::int64_t row, const QuickRecord& record);

namespace kept {

template <class Item>
struct State {
    std::mutex updating;  // lock order: before the workspace lock
    std::uint64_t version GUARDED_BY(updating) = 0;
    std::shared_ptr<const KeptList<Item>> list;
};

template <class Item>
std::shared_ptr<State<Item>> state_of(Connection& db) {
    auto& state = db.derived<std::shared_ptr<State<Item>>>();
    if (!state) state = std::make_shared<State<Item>>();
    return state;
}

template <class Item>
void set_item(KeptList<Item>& list, std::int64_t row, std::string_view sealed, ReadItem<Item> read) {
    try {
        set_row<Item>(list, row, read(row, QuickRecord{sealed}));
    } catch (const Failure&) {
        list.lacks_some = true;
    }
}

template <class Item>
KeptList<Item> read_all(const Workspace& workspace, Table table, ReadItem<Item> read) {
    const std::string rows_between =
        "SELECT rowid,payload FROM main." + std::string{name_of(table)} + " WHERE rowid BETWEEN ?1 AND ?2";
    const auto read_part = [&](Connection& db, std::int64_t first, std::int64_t last) {
        KeptList<Item> part;
        Rows rows = db.query(rows_between, first, last);
        while (rows.next())
            set_item(part, rows.integer(0), rows.text(1), read);
        return part;
    };
    const auto db = open_read_only(workspace.file());
    KeptList<Item> all;
    for (KeptList<Item>& part : read_whole_table(*db, table, read_part)) {
        all.insert(all.end(), std::make_move_iterator(part.begin()), std::make_move_iterator(part.end()));
        all.lacks_some |= part.lacks_some;
    }
    return all;
}

// The sealed records written since `version`, nullopt for deleted ones.
using Written = std::vector<std::pair<std::int64_t, std::optional<std::string>>>;
std::optional<Written> written_since(Connection& db, Table table, std::uint64_t version);

}  // namespace kept

// Returns the items, oldest row first. The first call reads the whole table without blocking writers; later
// calls read the rows written since. Each Item type belongs to one table.
template <class Item>
std::shared_ptr<const KeptList<Item>> kept_list(Workspace& workspace, Table table, ReadItem<Item> read) {
    const auto known = kept::state_of<Item>(*workspace.lock());
    const std::lock_guard held{known->updating};
    for (bool is_read_now = false;; is_read_now = true) {
        std::optional<kept::Written> written;
        std::uint64_t version = 0;
        {
            const auto db = workspace.lock();
            version = db->version(name_of(table));
            if (known->list && version == known->version) return known->list;
            if (known->list) written = kept::written_since(*db, table, known->version);
        }
        if (!written && is_read_now) return known->list;  // too many writes to keep up with
        if (!written) {                                   // the next round picks up what is written meanwhile
            known->list = std::make_shared<const KeptList<Item>>(kept::read_all(workspace, table, read));
            known->version = version;
            continue;
        }
        KeptList<Item> list = *known->list;
        for (const auto& [row, sealed] : *written) {
            if (sealed) {
                kept::set_item(list, row, *sealed, read);
            } else {
                set_row<Item>(list, row, nullptr);
            }
        }
        known->list = std::make_shared<const KeptList<Item>>(std::move(list));
        known->version = version;
        return known->list;
    }
}

}  // namespace store
