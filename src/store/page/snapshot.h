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

// The workspace data that the front end shows, without what it already has. Collected under the workspace
// lock, serialized without it.
struct Snapshot {
    TaskChanges tasks;
    bool same_tasks = false;  // the client's tasks and their ids are current
    std::string digest;       // of the lists
    std::array<std::shared_ptr<const RowList<ShownRecord>>, 6> lists;  // null when the client has them
};

// Limits the warnings of an import for lists. A large history can have thousands.
Record with_few_warnings(const Record& import);

// `request` may contain what the client received last: taskEpoch, taskGeneration, restDigest.
Snapshot take_snapshot(Connection& db, const Json& request);
Json serialize_snapshot(const Snapshot& snapshot);

}  // namespace store
