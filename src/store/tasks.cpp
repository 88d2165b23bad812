#include "store/tasks.h"

#include <algorithm>
#include <array>

#include "base/failure.h"
#include "base/ids.h"
#include "base/parallel.h"
#include "store/quick_record.h"
#include "store/records.h"
#include "store/task_members.h"

namespace store {

namespace {

constexpr std::array<std::string_view, 11> left_out = {
    task::messages,   task::earlier_messages, task::earlier_parts,  task::packages, task::account,
    "projectContext", "environmentBindings",  "connectionBindings", "logs",         "diff",
    task::given};

struct TaskList {
    std::shared_ptr<const RowList<KnownTask>> tasks = std::make_shared<const RowList<KnownTask>>();
    std::uint64_t version = 0;
    std::string epoch = base::new_uuid();
    std::uint64_t generation = 0;
    bool changed = false;  // since this generation was sent
};

void mark_as_summary(Json& task, bool has_diff) {
    task["logs"] = Json::array();
    task["hasDiff"] = has_diff;
    task["trimmed"] = true;
}

// Leaves out members before the JSON tree is built, since they are most of a task.
Json open_summary(std::string_view sealed) {
    const QuickRecord task{sealed};
    if (task.text("status") == "waiting-approval") return open_payload(sealed);
    Json summary = task.without(left_out);
    mark_as_summary(summary, !task.text("diff").empty());
    return summary;
}

void open_summary(KnownTask& task, std::string_view sealed) {
    Json summary = open_summary(sealed);
    task.summary_bytes = memory_of(summary);
    task.summary = std::make_shared<const Json>(std::move(summary));
}

// Opens payloads in parallel, in batches that limit the memory used.
class Opener {
  public:
    void add(KnownTask& task, std::string_view sealed) {
        waiting_.emplace_back(&task, sealed);
        bytes_ += sealed.size();
        if (bytes_ > most_bytes) finish();
    }
    void finish() {
        base::in_parallel(waiting_.size(), [&](std::size_t i) {
            try {
                open_summary(*waiting_[i].first, waiting_[i].second);
            } catch (const Failure&) {
                waiting_[i].first->is_readable = false;
            }
        });
        waiting_.clear();
        bytes_ = 0;
    }

  private:
    static constexpr std::size_t most_bytes = 32 << 20;
    std::vector<std::pair<KnownTask*, std::string>> waiting_;
    std::size_t bytes_ = 0;
};

RowList<KnownTask> read_rows(Connection& db, const TaskList& list, std::int64_t first, std::int64_t last) {
    RowList<KnownTask> tasks;
    Opener opener;
    auto known = std::lower_bound(list.tasks->begin(), list.tasks->end(), first,
                                  [](const auto& task, std::int64_t row) { return task->row < row; });
    Rows rows = db.query("SELECT rowid,id,payload FROM tasks WHERE rowid BETWEEN ?1 AND ?2 ORDER BY rowid",
                         first, last);
    while (rows.next()) {
        const std::int64_t row = rows.integer(0);
        const std::uint64_t digest = payload_digest(rows.text(2));
        while (known != list.tasks->end() && (*known)->row < row)
            ++known;
        if (known != list.tasks->end() && (*known)->row == row && (*known)->digest == digest) {
            tasks.push_back(*known);
            continue;
        }
        const auto task = std::make_shared<KnownTask>(KnownTask{
            .row = row, .id = rows.text_copy(1), .digest = digest, .generation = list.generation + 1});
        opener.add(*task, rows.text(2));
        tasks.push_back(task);
    }
    opener.finish();
    std::erase_if(tasks, [](const auto& task) { return !task->is_readable; });
    return tasks;
}

TaskList& current_tasks(Connection& db) {
    auto& list = db.derived<TaskList>();
    const std::uint64_t version = db.version("tasks");
    if (list.version == version) return list;
    const ChangedRows changed = list.version ? db.rows_written_since("tasks", list.version) : std::nullopt;
    auto tasks = updated(list.tasks, changed, [&](std::int64_t first, std::int64_t last) {
        return read_rows(db, list, first, last);
    });
    list.changed = list.changed || *tasks != *list.tasks;
    list.tasks = std::move(tasks);
    list.version = version;
    return list;
}

// Returns the summaries of these tasks. Creates those again that were dropped.
std::vector<Record> summaries_of(Connection& db, const RowList<KnownTask>& tasks) {
    std::vector<Record> summaries;
    std::vector<std::pair<std::size_t, std::unique_ptr<KnownTask>>> again;
    Opener opener;
    for (const auto& task : tasks) {
        summaries.push_back(task->summary);
        if (task->summary) continue;
        Rows rows = db.query("SELECT payload FROM tasks WHERE rowid=?1", task->row);
        if (!rows.next()) throw Failure{database_failure};
        again.emplace_back(summaries.size() - 1, std::make_unique<KnownTask>(*task));
        opener.add(*again.back().second, rows.text(0));
    }
    opener.finish();
    for (const auto& [place, task] : again)
        summaries[place] = task->summary;
    return summaries;
}

// Drops the oldest summaries if they take too much memory.
void keep_newest(TaskList& list) {
    constexpr std::size_t most_bytes = 16 << 20;
    std::size_t bytes = 0;
    for (const auto& task : *list.tasks)
        bytes += task->summary ? task->summary_bytes : 0;
    if (bytes <= most_bytes) return;
    RowList<KnownTask> tasks = *list.tasks;
    for (auto task = tasks.begin(); task != tasks.end() && bytes > most_bytes; ++task) {
        if (!(*task)->summary) continue;
        bytes -= (*task)->summary_bytes;
        KnownTask bare = **task;
        bare.summary = nullptr;
        *task = std::make_shared<const KnownTask>(std::move(bare));
    }
    list.tasks = std::make_shared<const RowList<KnownTask>>(std::move(tasks));
}

}  // namespace

Json summarize_task(Json task) {
    if (!task.is_object() || base::is_text(task, "status", "waiting-approval")) return task;
    const bool has_diff = !base::text(task, "diff").empty();
    for (const std::string_view name : left_out)
        task.erase(std::string{name});
    mark_as_summary(task, has_diff);
    return task;
}

TaskChanges task_changes(Connection& db, const std::optional<TaskCursor>& cursor) {
    TaskList& list = current_tasks(db);
    if (list.changed) ++list.generation;
    list.changed = false;

    TaskChanges changes{.epoch = list.epoch, .generation = list.generation, .all = list.tasks};
    changes.since_cursor = cursor && cursor->epoch == list.epoch && cursor->generation <= list.generation;
    if (changes.since_cursor && cursor->generation == list.generation) return changes;
    RowList<KnownTask> told;
    for (const auto& task : *list.tasks) {
        if (!changes.since_cursor || task->generation > cursor->generation) told.push_back(task);
    }
    changes.summaries = summaries_of(db, told);
    keep_newest(list);
    return changes;
}

const Json& chat_of(const Json& task) {
    const Json& origin = base::member(task, "originConversation");
    return origin.is_string() ? origin : base::member(task, "conversationId");
}

Json read_heading(const QuickRecord& task) {
    Json heading;
    for (const char* const member :
         {"originConversation", "conversationId", "chatPrompt", "prompt", "askedBy", "answeredBy"})
        heading[member] = task.value(member);
    return heading;
}

Record common_work(Connection& db, const Json& task) {
    for (const char* const work : {"teamRunId", "workflowRunId"})
        if (const std::string_view id = base::text(task, work); !id.empty())
            return load_needed(db, Table::settings, id);
    return nullptr;
}

}  // namespace store
