#pragma once

#include <algorithm>
#include <limits>
#include <memory>
#include <optional>
#include <vector>

#include "store/connection.h"

namespace store {

// Items made from the rows of a table, oldest row first. Shared and immutable: readers keep their list while
// newer ones are made.
template <class Item>
using RowList = std::vector<std::shared_ptr<const Item>>;  // each Item has a `row`

// Sets the item of a row; null removes it.
template <class Item>
void set_row(RowList<Item>& list, std::int64_t row, std::shared_ptr<const Item> item) {
    const auto at = std::lower_bound(list.begin(), list.end(), row,
                                     [](const auto& present, std::int64_t r) { return present->row < r; });
    const bool present = at != list.end() && (*at)->row == row;
    if (present && item) {
        *at = std::move(item);
    } else if (present) {
        list.erase(at);
    } else if (item) {
        list.insert(at, std::move(item));
    }
}

using ChangedRows = std::optional<std::vector<std::int64_t>>;  // nullopt: unknown, read the whole table

// Returns the list with the changes in these rows. `read` returns the items of a range of rows, both ends
// included.
template <class Item, class Read>
std::shared_ptr<const RowList<Item>> update_row_list(const std::shared_ptr<const RowList<Item>>& list,
                                                     const ChangedRows& changed, Read&& read) {
    constexpr std::size_t max_changed_rows = 1000;  // beyond it, reading everything is as fast
    using Limits = std::numeric_limits<std::int64_t>;
    if (!list || !changed || changed->size() > max_changed_rows)
        return std::make_shared<const RowList<Item>>(read(Limits::min(), Limits::max()));
    RowList<Item> items = *list;
    for (const std::int64_t row : *changed) {
        const RowList<Item> now = read(row, row);
        set_row<Item>(items, row, now.empty() ? nullptr : now.front());
    }
    return std::make_shared<const RowList<Item>>(std::move(items));
}

}  // namespace store
