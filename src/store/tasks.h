#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "store/connection.h"
#include "store/row_list.h"

namespace store {

class QuickRecord;

// A task without what only its own page shows: messages, logs, differences, snapshots. One that waits for
// approval stays whole, since the person decides about all of it.
Json summarize_task(Json task);

struct KnownTask {
    std::int64_t row;
    std::string id;
    std::uint64_t digest;      // of its stored bytes
    std::uint64_t generation;  // in which it changed last
    Record summary;            // null when there are too many to keep them all
    std::size_t summary_bytes = 0;
    bool is_readable = true;  // else it is in no list
};

// Where a client stands: what it received last.
struct TaskCursor {
    std::string epoch;
    std::uint64_t generation = 0;
};

struct TaskChanges {
    std::string epoch;  // generations of another epoch say nothing
    std::uint64_t generation = 0;
    bool since_cursor = false;      // else `summaries` holds every task
    std::vector<Record> summaries;  // oldest first
    std::shared_ptr<const RowList<KnownTask>> all;
};
TaskChanges task_changes(Connection& db, const std::optional<TaskCursor>& cursor);

// Where the person reads of the task: what helps with other work has a conversation that no list shows.
const Json& chat_of(const Json& task);

// The members of a sealed task that tell that, what was asked and who wrote it.
Json read_heading(const QuickRecord& task);

// The record of the team's or the workflow's work that the task is a part of; null for all others.
Record common_work(Connection& db, const Json& task);

}  // namespace store
