#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "store/connection.h"
#include "store/row_list.h"

namespace store {

class QuickRecord;

// Removes what only the task's own page shows: messages, logs, diffs, snapshots. A task that waits for
// approval stays whole, since the user decides about all of it.
Json summarize_task(Json task);

struct CachedTask {
    std::int64_t row;
    std::string id;
    std::uint64_t digest;      // of its stored bytes
    std::uint64_t generation;  // generation of its last change
    Record summary;            // null if dropped to save memory
    std::size_t summary_bytes = 0;
    bool is_readable = true;  // false: lists omit it
};

// The state of the task list that a client received last.
struct TaskCursor {
    std::string epoch;
    std::uint64_t generation = 0;
};

struct TaskChanges {
    std::string epoch;  // generations are only comparable within an epoch
    std::uint64_t generation = 0;
    bool since_cursor = false;      // false: `summaries` has every task
    std::vector<Record> summaries;  // oldest first
    std::shared_ptr<const RowList<CachedTask>> all;
};
TaskChanges task_changes(Connection& db, const std::optional<TaskCursor>& cursor);

// Returns the id of the chat in which the user reads the task. Tasks that support other work run in a hidden
// conversation.
const Json& chat_of(const Json& task);

// Returns the members of a sealed task that tell its chat, its request and the author.
Json read_heading(const QuickRecord& task);

// Returns the record of the team run or workflow run to which the task belongs, null if there is none.
Record load_parent_run(Connection& db, const Json& task);

}  // namespace store
