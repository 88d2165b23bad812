#pragma once

#include <array>
#include <memory>
#include <string>

#include "store/row_list.h"
#include "store/tasks.h"

namespace store {

struct ShownRecord {
    std::int64_t row;
    std::uint64_t digest;
    Record record;
};

// What the front end shows of the workspace, as far as it does not have it yet. Taken under the lock, written
// out without it.
struct Snapshot {
    TaskChanges tasks;
    bool same_tasks = false;  // the client has them all, ids included
    std::string digest;       // of the lists
    std::array<std::shared_ptr<const RowList<ShownRecord>>, 6> lists;  // null when the client has them
};

// As lists show an import: one of a large history can have thousands of warnings.
Record with_few_warnings(const Record& import);

// `request` may hold what the client received last: taskEpoch, taskGeneration, restDigest.
Snapshot take_snapshot(Connection& db, const Json& request);
Json write_snapshot(const Snapshot& snapshot);

}  // namespace store
