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
struct CachedList : RowList<Item> {
    bool is_incomplete = false;  // some records can't be opened
};
template <class Item>
using ReadItem = std::shared_ptr<const Item> (*)(std::int64_t row, const QuickRecord& record);

namespace cached_list_detail {

template <class Item>
struct State {
    std::mutex update_mutex;  // lock order: before the workspace lock
    std::uint64_t version GUARDED_BY(update_mutex) = 0;
    std::shared_ptr<const CachedList<Item>> list;
};

template <class Item>
std::shared_ptr<State<Item>> state_of(Connection& db) {
    auto& state = db.cached<std::shared_ptr<State<Item>>>();
    if (!state) state = std::make_shared<State<Item>>();
    return state;
}

template <class Item>
void set_item(CachedList<Item>& list, std::int64_t row, std::string_view sealed, ReadItem<Item> read) {
    try {
        set_row<Item>(list, row, read(row, QuickRecord{sealed}));
    } catch (const Failure&) {
        list.is_incomplete = true;
    }
}

template <class Item>
CachedList<Item> read_all(const Workspace& workspace, Table table, ReadItem<Item> read) {
    const std::string rows_between =
        "SELECT rowid,payload FROM main." + std::string{name_of(table)} + " WHERE rowid BETWEEN ?1 AND ?2";
    const auto read_part = [&](Connection& db, std::int64_t first, std::int64_t last) {
        CachedList<Item> part;
        Rows rows = db.query(rows_between, first, last);
        while (rows.next())
            set_item(part, rows.integer(0), rows.text(1), read);
        return part;
    };
    const auto db = open_read_only(workspace.file());
    CachedList<Item> all;
    for (CachedList<Item>& part : read_whole_table(*db, table, read_part)) {
        all.insert(all.end(), std::make_move_iterator(part.begin()), std::make_move_iterator(part.end()));
        all.is_incomplete |= part.is_incomplete;
    }
    return all;
}

// The sealed records written since `version`, nullopt for deleted ones.
using WrittenRecords = std::vector<std::pair<std::int64_t, std::optional<std::string>>>;
std::optional<WrittenRecords> written_since(Connection& db, Table table, std::uint64_t version);

}  // namespace cached_list_detail

// Returns the items, oldest row first. The first call reads the whole table without blocking writers; later
// calls read the rows written since. Each Item type belongs to one table.
template <class Item>
std::shared_ptr<const CachedList<Item>> cached_list(Workspace& workspace, Table table, ReadItem<Item> read) {
    const auto state = cached_list_detail::state_of<Item>(*workspace.lock());
    const std::lock_guard lock{state->update_mutex};
    for (bool is_fresh = false;; is_fresh = true) {
        std::optional<cached_list_detail::WrittenRecords> written;
        std::uint64_t version = 0;
        {
            const auto db = workspace.lock();
            version = db->version(name_of(table));
            if (state->list && version == state->version) return state->list;
            if (state->list) written = cached_list_detail::written_since(*db, table, state->version);
        }
        if (!written && is_fresh) return state->list;  // too many writes to keep up with
        if (!written) {                                // the next round picks up what is written meanwhile
            state->list = std::make_shared<const CachedList<Item>>(
                cached_list_detail::read_all(workspace, table, read));
            state->version = version;
            continue;
        }
        CachedList<Item> list = *state->list;
        for (const auto& [row, sealed] : *written) {
            if (sealed) {
                cached_list_detail::set_item(list, row, *sealed, read);
            } else {
                set_row<Item>(list, row, nullptr);
            }
        }
        state->list = std::make_shared<const CachedList<Item>>(std::move(list));
        state->version = version;
        return state->list;
    }
}

}  // namespace store
